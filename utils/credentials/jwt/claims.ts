import { asFiniteNumber, asTrimmedText, type JsonRecord } from '@/utils/common/check';

/** Services name a claim differently. The first name that is there decides, even when its value is of no use. */
export function firstPresent(claims: JsonRecord, names: readonly string[]): unknown {
  const name = names.find((candidate) => claims[candidate] != null);
  return name === undefined ? null : claims[name];
}

/** A number as it is, or the whole number that a text begins with. */
export function toNumber(value: unknown): number | null {
  return asFiniteNumber(typeof value === 'string' ? parseInt(value, 10) : value);
}

export function toBoolean(value: unknown): boolean | null {
  if (value === true || value === 1 || value === '1' || value === 'true') return true;
  if (value === false || value === 0 || value === '0' || value === 'false') return false;
  return null;
}

export function toTextList(value: unknown): string[] | null {
  if (!Array.isArray(value)) return null;
  const texts = value.map(asTrimmedText).filter((text) => text !== null);
  return texts.length > 0 ? texts : null;
}
