import { cbc } from '@noble/ciphers/aes.js';
import { ORIGIN_PAYLOAD_IV, ORIGIN_PAYLOAD_KEY } from '@/settings/origins';
import { asRecord, parseJson } from '@/utils/common/check';
import { base64Decode, utf8Decode, utf8Encode } from '@/utils/common/codec';
import { fnv1a } from '@/utils/common/hash';
import { DYNAMIC_API_DOMAIN_CONFIG } from './config';
import { normalizeOrigin } from './origin';

interface PublishedText {
  plaintext: string;
  /** Tells one published text from the next. */
  sha8: string;
}

/** Deciphers what a mirror serves; null when it is not a text of the service. */
export function decipher(text: string): PublishedText | null {
  try {
    const bytes = base64Decode(text);
    const plain = cbc(utf8Encode(ORIGIN_PAYLOAD_KEY), utf8Encode(ORIGIN_PAYLOAD_IV)).decrypt(bytes);
    return { plaintext: utf8Decode(plain), sha8: fnv1a(bytes).toString(16).padStart(8, '0') };
  } catch {
    return null; // Whatever the mirror serves, it was not enciphered for this app.
  }
}

/** The API origins of a published text. One bad entry spoils the whole list. */
export function parsePayload(plaintext: string): string[] | null {
  const urls = asRecord(parseJson(plaintext))?.['apiUrls'];
  if (!Array.isArray(urls)) return null;
  const origins = urls.map(normalizeOrigin).filter((origin) => origin !== null);
  if (origins.length === 0 || origins.length < urls.length) return null;
  return [...new Set(origins)].slice(0, DYNAMIC_API_DOMAIN_CONFIG.maxOrigins);
}
