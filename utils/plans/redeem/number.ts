const DECIMAL = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

/** The number that a value of the service stands for; null when it stands for none. */
export function toFiniteNumber(value: unknown): number | null {
  if (value === null || typeof value === 'boolean') return Number(value);
  const text = typeof value === 'string' ? value.trim() : null;
  if (text === '') return 0;
  const number = text !== null && DECIMAL.test(text) ? Number(text) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : null;
}

export function toNumber(value: unknown, fallback = 0): number {
  return toFiniteNumber(value) ?? fallback;
}
