import { KEY_WORDS, type RedactionMode } from './keys';

const MARK = '[REDACTED]';
const [BACKSLASH, LINE_FEED, CARRIAGE_RETURN] = [0x5c, 0x0a, 0x0d];

/**
 * The sign between a key word and its value. The key may stand in quotes, which are escaped
 * inside a JSON text. Signs are rarer than letters, so the pattern begins with them and
 * looks back from there; a search for the words themselves takes ten times as long on a phone.
 * Most signs stand in times and addresses, behind a digit, in which no key word ends.
 */
const signPattern = (words: string) => {
  const behindKey = `((?:\\\\*["'])?[^\\S\\r\\n]*)[:=]`;
  return new RegExp(`[:=](?<!\\d.)(?<=(?:${words})${behindKey})[^\\S\\r\\n]*`, 'gi');
};

const SIGNS: Record<RedactionMode, RegExp> = {
  admin: signPattern(KEY_WORDS.admin),
  public: signPattern(KEY_WORDS.public),
};

const OPENING = /(\\*)(["'])/y;
const BRACKETED = /\{[^}\r\n]*\}|\[[^\]\r\n]*\]/y;
const BARE = /[^\s,}\]]+/y;

function endOfMatch(pattern: RegExp, text: string, at: number): number {
  pattern.lastIndex = at;
  return pattern.test(text) ? pattern.lastIndex : at;
}

/**
 * The end of a quoted text whose opening quote stands behind `escapes` backslashes, or
 * null when its line has no further quote. Each level of JSON inside JSON doubles the backslashes,
 * so a quote closes the text when an even number of whole escapes stands before it. Where
 * none does, the text was written without escapes or cut short, and the last quote ends it.
 */
function endOfQuoted(text: string, from: number, quote: string, escapes: number): number | null {
  const quoteCode = quote.charCodeAt(0);
  let backslashes = 0;
  let behindLastQuote: number | null = null;
  for (let at = from; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (code === BACKSLASH) {
      backslashes++;
      continue;
    }
    if (code === LINE_FEED || code === CARRIAGE_RETURN) break;
    if (code === quoteCode) {
      // A quote with fewer backslashes ends the text around this one.
      if (backslashes < escapes) return at - backslashes;
      if (Math.floor((backslashes - escapes) / (escapes + 1)) % 2 === 0) return at + 1;
      behindLastQuote = at + 1;
    }
    backslashes = 0;
  }
  return behindLastQuote;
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
  const signs = SIGNS[mode];
  const parts: string[] = [];
  let done = 0;
  signs.lastIndex = 0;
  for (let sign = signs.exec(text); sign; sign = signs.exec(text)) {
    const start = signs.lastIndex;
    const endOfKey = sign.index - (sign[1] ?? '').length;
    const end = endOfValue(text, start);
    // A word inside the value hidden last is no key of what follows.
    if (end === start || (done > 0 && endOfKey <= done)) continue;
    parts.push(text.slice(done, start), MARK);
    done = end;
    signs.lastIndex = end;
  }
  return done === 0 ? text : parts.join('') + text.slice(done);
}
