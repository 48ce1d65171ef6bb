import { hashes, verify } from '@noble/ed25519';
import { sha512 } from '@noble/hashes/sha2.js';
import { boxModule } from '@/platform/native-modules';
import { currentBrand, runtimeRecord } from '@/utils/backend/runtime-config';
import { asRecord, asTrimmedText, errorMessage } from '@/utils/common/check';
import { base64UrlDecode, base64UrlEncode, hexDecode } from '@/utils/common/codec';
import { logApp } from '@/utils/logger';

const SIGNATURE_BYTES = 64;
const KEY_BYTES = 32;
const MESSAGE_MAX_BYTES = 8192;
const SELECTORS = ['signing-1', 'signing-2'] as const;

/** Names one of the two keys that the service signs with, so that it can change one while the other is in use. */
type KeySelector = (typeof SELECTORS)[number];

interface PublicKeyCandidate {
  key: string;
  selector: KeySelector | null;
}

export function asSelector(value: unknown): KeySelector | null {
  return SELECTORS.find((selector) => selector === value) ?? null;
}

function decode(text: unknown, length: number): Uint8Array | null {
  const trimmed = asTrimmedText(text);
  if (!trimmed) return null;
  try {
    const isHex = trimmed.length % 2 === 0 && /^[0-9a-f]+$/i.test(trimmed);
    const bytes = isHex ? hexDecode(trimmed) : base64UrlDecode(trimmed);
    return bytes.length === length ? bytes : null;
  } catch {
    return null; // Neither hex nor Base64.
  }
}

export const decodeSignature = (text: unknown): Uint8Array | null => decode(text, SIGNATURE_BYTES);

/** The keys that may have signed under this key id, the hinted one first. */
export function discoveryPublicKeyCandidatesForKid(kid: string, hint: KeySelector | null): PublicKeyCandidate[] {
  const keys = asRecord(runtimeRecord()['d']) ?? {};
  const own = `${currentBrand()}:${kid}`;
  const named = [...(hint ? [hint] : []), ...SELECTORS].map((selector) => [`${own}:${selector}`, selector] as const);
  const candidates = [...named, [own, null] as const, [kid, null] as const].flatMap(([name, selector]) => {
    const key = asTrimmedText(keys[name]);
    return key ? [{ key, selector }] : [];
  });
  return candidates.filter(
    ({ key, selector }, at) => candidates.findIndex((one) => one.key === key && one.selector === selector) === at,
  );
}

// The library's own hash is that of a browser, which a phone lacks.
hashes.sha512 = sha512;

function verifyHere(message: Uint8Array, signature: Uint8Array, key: Uint8Array): boolean {
  try {
    return verify(signature, message, key);
  } catch {
    return false; // The key or the signature is no point of the curve.
  }
}

/** The native part checks too: a changed script bundle alone cannot let a false record pass. */
async function nativeVerifyDnsTxtSignature(
  message: Uint8Array,
  signature: Uint8Array,
  key: Uint8Array,
): Promise<boolean> {
  const native = boxModule();
  if (!native?.verifyDnsTxtSignature) {
    logApp('warn', 'DNS TXT native verifier missing on android', {});
    return false;
  }
  if (message.length > MESSAGE_MAX_BYTES) return false;
  try {
    const [text, sig, publicKey] = [message, signature, key].map(base64UrlEncode) as [string, string, string];
    return Boolean(await native.verifyDnsTxtSignature(text, sig, publicKey));
  } catch (error) {
    logApp('warn', 'DNS TXT native verifier threw', { err: errorMessage(error) });
    return false;
  }
}

export async function isSignedWith(keyText: string, message: Uint8Array, signature: Uint8Array): Promise<boolean> {
  const key = decode(keyText, KEY_BYTES);
  return key !== null && verifyHere(message, signature, key) && nativeVerifyDnsTxtSignature(message, signature, key);
}
