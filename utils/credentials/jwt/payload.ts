import { asRecord, parseJson, type JsonRecord } from '@/utils/common/check';
import { base64UrlDecode, utf8Decode } from '@/utils/common/codec';

/** The claims of a token, unchecked: the service that issued it verifies it, the app only reads it. */
export function parseJwtPayload(token: string): JsonRecord | null {
  const parts = token.split('.');
  if (parts.length !== 3) return null;
  try {
    return asRecord(parseJson(utf8Decode(base64UrlDecode(parts[1] ?? ''))));
  } catch {
    // A text that is no Base64 carries no claims.
    return null;
  }
}
