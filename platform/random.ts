/*
 * Draws random bytes and UUIDs from the native crypto library.
 */
import { getRandomBytes, randomUUID as nativeUuid } from 'expo-crypto';

export function randomBytes(length: number): Uint8Array {
  return getRandomBytes(length);
}

export function randomUuid(): string {
  return nativeUuid();
}
