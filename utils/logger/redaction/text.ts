import { CONNECT_TICKET_PREFIX } from '@/settings/ticket';
import { linePieces, mapLongText } from '@/utils/common/long-text';
import type { RedactionMode } from './keys';
import { redactPairs } from './pairs';

export const REDACT_CHUNK_CHARS = 1_000_000;
/** In pieces of this size most credentials' words are missing, and their patterns need not run. */
const STEP_CHARS = 16_384;

/** Credentials known by their looks. Each can only stand where its word does, in any case. */
const CREDENTIALS: readonly (readonly [word: string, pattern: RegExp, mark: string])[] = [
  ['://', /\b(?:vless|trojan|hysteria2):\/\/[^\s"'<>]*/gi, '[REDACTED_PROTOCOL_URI]'],
  ['bearer', /\bBearer[^\S\r\n]+[\w.~+/=-]{8,}/gi, 'Bearer [REDACTED]'],
  ['eyj', /\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}\b/g, '[REDACTED_JWT]'],
  ['basic', /\bBasic[^\S\r\n]+[A-Za-z\d+/]{12,}={0,2}/gi, 'Basic [REDACTED]'],
  [CONNECT_TICKET_PREFIX, new RegExp(`\\b${CONNECT_TICKET_PREFIX}[\\w+/.-]{8,}={0,2}`, 'gi'), '[REDACTED_CT_TICKET]'],
];

function redactLines(text: string, mode: RedactionMode): string {
  const words = text.toLowerCase();
  let redacted = text;
  for (const [word, pattern, mark] of CREDENTIALS) {
    if (words.includes(word)) redacted = redacted.replace(pattern, mark);
  }
  return redactPairs(redacted, mode);
}

/** Redacts a long text in pieces that end at line ends, which no rule looks across. */
export function redactInChunks(text: string, redact: (lines: string) => string, chunk = REDACT_CHUNK_CHARS): string {
  return text.length <= chunk ? redact(text) : Array.from(linePieces(text, chunk), redact).join('');
}

export function redactLogText(text: string, mode: RedactionMode = 'public'): string {
  return redactInChunks(text, (lines) => redactLines(lines, mode), STEP_CHARS);
}

/** The same for texts of megabytes: the event loop is never held for long. */
export function redactLongLogText(text: string, mode: RedactionMode = 'public'): Promise<string> {
  return mapLongText(text, (lines) => redactLines(lines, mode));
}
