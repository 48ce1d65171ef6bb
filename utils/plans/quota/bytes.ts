/** Byte counts come as decimal text of any length, so they are handled as text: a number would round them. */
const WHOLE_NUMBER = /^\d+$/;
const MB_DIGITS = 6;
const GB_DIGITS = 9;

/** The number without leading zeros, empty for zero; null for what is no whole number. */
function significantDigits(text: unknown): string | null {
  return typeof text === 'string' && WHOLE_NUMBER.test(text) ? text.replace(/^0+/, '') : null;
}

export const isPositiveBytes = (text: unknown): boolean => Boolean(significantDigits(text));

export function isMoreBytes(after: string, before: string): boolean {
  const [a, b] = [significantDigits(after), significantDigits(before)];
  if (a === null || b === null) return false;
  return a.length === b.length ? a > b : a.length > b.length;
}

/** An amount in whole MB or tenths of a GB, rounded down; null for what is no byte count. */
export function formatQuotaBytes(text: unknown): string | null {
  const digits = significantDigits(text);
  if (digits === null) return null;
  if (digits === '') return '0 GB';
  if (digits.length <= MB_DIGITS) return '<1 MB';
  if (digits.length <= GB_DIGITS) return `${digits.slice(0, -MB_DIGITS)} MB`;
  const tenth = digits.at(-GB_DIGITS);
  return `${digits.slice(0, -GB_DIGITS)}${tenth === '0' ? '' : `.${tenth}`} GB`;
}
