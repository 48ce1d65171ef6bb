import { KEY_WORDS, type RedactionMode } from './keys';

const MARK = '[REDACTED]';
const [BACKSLASH, LINE_FEED, CARRIAGE_RETURN] = [0x5c, 0x0a, 0x0d];

/** A key word, an optional quote (itself escaped inside a JSON text), and the sign before the value. */
const keyPattern = (words: string) =>
  new RegExp(`(?:${words})(?:\\\\*["'])?[^\\S\\r\\n]*[:=][^\\S\\r\\n]*`, 'gi');

const KEYS: Record<RedactionMode, RegExp> = { admin: keyPattern(KEY_WORDS.admin), public: keyPattern(KEY_WORDS.public) };

const OPENING = /(\\*)(["'])/y;
const BRACKETED = /\{[^}\r\n]*\}|\[[^\]\r\n]*\]/y;
const BARE = /[^\s,}\]]+/y;

function endOfMatch(pattern: RegExp, text: string, at: number): number {
  pattern.lastIndex = at;
  return pattern.test(text) ? pattern.lastIndex : at;
}

/**
 * The end of a quoted text whose opening quote stands behind `escapes` backslashes, or
 * null when the line ends first. Each level of JSON inside JSON doubles the backslashes,
 * so a quote closes the text when an even number of whole escapes stands before it.
 */
function endOfQuoted(text: string, from: number, quote: string, escapes: number): number | null {
  const quoteCode = quote.charCodeAt(0);
  let backslashes = 0;
  for (let at = from; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (code === BACKSLASH) {
      backslashes++;
      continue;
    }
    if (code === LINE_FEED || code === CARRIAGE_RETURN) return null;
    if (code === quoteCode) {
      // A quote with fewer backslashes ends the text around this one.
      if (backslashes < escapes) return at - backslashes;
      if (Math.floor((backslashes - escapes) / (escapes + 1)) % 2 === 0) return at + 1;
    }
    backslashes = 0;
  }
  return null;
}

function endOfValue(text: string, at: number): number {
  OPENING.lastIndex = at;
  const [, escapes = '', quote] = OPENING.exec(text) ?? [];
  const quoted = quote === undefined ? null : endOfQuoted(text, OPENING.lastIndex, quote, escapes.length);
  if (quoted !== null) return quoted;
  const bracketed = endOfMatch(BRACKETED, text, at);
  return bracketed > at ? bracketed : endOfMatch(BARE, text, at);
}

/** Hides what follows a key word and ":" or "=", whether quoted, in brackets or bare. */
export function redactPairs(text: string, mode: RedactionMode): string {
  const keys = KEYS[mode];
  const parts: string[] = [];
  let done = 0;
  keys.lastIndex = 0;
  while (keys.test(text)) {
    const start = keys.lastIndex;
    const end = endOfValue(text, start);
    if (end === start) continue;
    parts.push(text.slice(done, start), MARK);
    done = end;
    keys.lastIndex = end;
  }
  return done === 0 ? text : parts.join('') + text.slice(done);
}
