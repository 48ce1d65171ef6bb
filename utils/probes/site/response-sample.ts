import type { HttpReply } from '@/platform/http';
import { base64Encode } from '@/utils/common/codec';

/** The only response headers that are ever copied into a record. */
export const C3_HEADER_ALLOWLIST: readonly string[] = [
  'server',
  'via',
  'x-cache',
  'content-length',
  'content-type',
  'x-content-type-options',
];

/** An address with one of these is signed or tied to a person, and its answer may repeat it. */
export const C3_PII_PARAM_GUARDS: readonly string[] = [
  'sig=',
  'mn=',
  'cpn=',
  'auth=',
  'expire=',
  'signature=',
  'token=',
];

export function shouldSuppressBodySampleForPii(url: string): boolean {
  const lower = url.toLowerCase();
  return C3_PII_PARAM_GUARDS.some((guard) => lower.includes(guard));
}

/** The allowed headers that the reply carries, under lower-case names; nothing when it carries none. */
export function filterResponseHeadersForC3(reply: Pick<HttpReply, 'header'>): Record<string, string> | undefined {
  const present = C3_HEADER_ALLOWLIST.flatMap((name) => {
    const value = reply.header(name);
    return value ? [[name, value] as const] : [];
  });
  return present.length > 0 ? Object.fromEntries(present) : undefined;
}

export function encodeBodySampleBase64(body: Uint8Array, limit = 200): string {
  return base64Encode(body.subarray(0, limit));
}

/** One character a byte: the body may be no text at all, and the words looked for are ASCII. */
export function decodeBodyTextForClassification(body: Uint8Array, limit = 1024): string {
  return String.fromCharCode(...body.subarray(0, limit));
}
