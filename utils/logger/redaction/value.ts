import { isHiddenKey, type RedactionMode } from './keys';
import { isStagedErrorCode } from './staged-error-code';
import { redactLogText } from './text';

const MAX_DEPTH = 6;
/** Answers about a secret that tell nothing of it. */
const KEPT_FLAGS = new Set(['hasuuid', 'isuuidvalid', 'haspublickey', 'hasshortid']);

function isKeptFlag(value: unknown, key: string, mode: RedactionMode): boolean {
  return mode === 'admin' && typeof value === 'boolean' && KEPT_FLAGS.has(key.toLowerCase());
}

function redactText(text: string, key: string, mode: RedactionMode): string {
  const isReadableCode = mode === 'admin' && key === 'lastError' && isStagedErrorCode(text);
  return isReadableCode ? text : redactLogText(text, mode);
}

/** A copy of the value without what the mode hides, by key names and by the rules for texts. */
export function redactLogValue(value: unknown, key = '', depth = 0, mode: RedactionMode = 'public'): unknown {
  if (isHiddenKey(key, mode)) return isKeptFlag(value, key, mode) ? value : '[REDACTED]';
  if (typeof value === 'string') return redactText(value, key, mode);
  if (typeof value !== 'object' || value === null) return value;
  if (value instanceof Error) {
    const { name, message, stack } = value;
    return { name, message: redactLogText(message, mode), stack: stack && redactLogText(stack, mode) };
  }
  if (depth >= MAX_DEPTH) return '[REDACTED_DEPTH]';
  if (Array.isArray(value)) return value.map((item) => redactLogValue(item, key, depth + 1, mode));
  const members = Object.entries(value).map(([name, item]) => [name, redactLogValue(item, name, depth + 1, mode)]);
  return Object.fromEntries(members) as unknown;
}
