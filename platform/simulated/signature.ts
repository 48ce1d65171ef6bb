import { hashes, verify } from '@noble/ed25519';
import { sha512 } from '@noble/hashes/sha2.js';

hashes.sha512 = sha512;

/** Browsers and Node.js have it. */
declare function atob(text: string): string;

function decode(base64Url: string): Uint8Array {
  return Uint8Array.from(atob(base64Url.replace(/-/g, '+').replace(/_/g, '/')), (letter) => letter.charCodeAt(0));
}

/** Checks an Ed25519 signature; message, signature and key come as base64url. */
export function isSignatureValid(message: string, signature: string, publicKey: string): boolean {
  try {
    return verify(decode(signature), decode(message), decode(publicKey));
  } catch {
    // Texts of the wrong length or alphabet are no signature and no key.
    return false;
  }
}
