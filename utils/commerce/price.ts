const PLAN_LENGTH = /^P(\d+)([MY])$/;

/** Whether a price was told at all. */
export const hasAmount = (value: string | number): boolean => String(value).trim() !== '';

/** An empty text would read as zero, and nothing here is free. */
const amountOf = (value: string | number) => (hasAmount(value) ? Number(value) : NaN);

/** The shortest form of a price: "30.00" is "30". What is no number stays as it is. */
export function formatPrice(value: string | number): string {
  const amount = amountOf(value);
  return String(Number.isFinite(amount) ? amount : value);
}

/** A sum as a receipt shows it: "30.00 CNY", and "—" when none was told. What is no number stays as it is. */
export function formatAmount(value: string | number, currency: string, sign = ''): string {
  if (!hasAmount(value)) return '—';
  const amount = amountOf(value);
  return `${sign}${Number.isFinite(amount) ? amount.toFixed(2) : value} ${currency}`;
}

/** What a price is paid for, as it stands behind the slash: "月", "3月", "2年". Empty for other lengths. */
export function durationUnit(duration: string | null | undefined): string {
  const [, digits, letter] = PLAN_LENGTH.exec(duration ?? '') ?? [];
  if (digits === undefined) return '';
  const unit = letter === 'M' ? '月' : '年';
  return Number(digits) === 1 ? unit : `${Number(digits)}${unit}`;
}

/** A plan's length in a sentence: "3个月", "1年". Other lengths stay as the service wrote them. */
export function durationText(duration: string | null | undefined): string {
  const [, digits, letter] = PLAN_LENGTH.exec(duration ?? '') ?? [];
  if (digits === undefined) return duration ?? '';
  return digits + (letter === 'M' ? '个月' : '年');
}
