/*
 * Redacts log text piece by piece, first credentials known by their own shape, then whatever
 * follows a key word.
 */
import { CONNECT_TICKET_PREFIX } from '@/settings/ticket';
import { redactInChunks } from './chunks';
import type { RedactionMode } from './keys';
import { redactPairs } from './pairs';

const CREDENTIALS: readonly (readonly [RegExp, string])[] = [
  [/\b(?:vless|trojan|hysteria2):\/\/[^\s"'<>]*/gi, '[REDACTED_PROTOCOL_URI]'],
  [/\bBearer[^\S\r\n]+[\w.~+/=-]{8,}/gi, 'Bearer [REDACTED]'],
  [/\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}\b/g, '[REDACTED_JWT]'],
  [/\bBasic[^\S\r\n]+[A-Za-z\d+/]{12,}={0,2}/gi, 'Basic [REDACTED]'],
  [new RegExp(`\\b${CONNECT_TICKET_PREFIX}[\\w+/.-]{8,}={0,2}`, 'gi'), '[REDACTED_CT_TICKET]'],
];

function redactPiece(text: string, mode: RedactionMode): string {
  // Credentials go first: a bare pair value ends at a space, so pairs would hide the word "Bearer"
  // after a key and leave its token unrecognised.
  const withoutCredentials = CREDENTIALS.reduce((rest, [pattern, mark]) => rest.replace(pattern, mark), text);
  return redactPairs(withoutCredentials, mode);
}

export function redactLogText(text: string, mode: RedactionMode = 'public'): string {
  return redactInChunks(text, (piece) => redactPiece(piece, mode));
}
