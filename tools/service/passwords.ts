/*
 * Hashes passwords with scrypt and keeps salt and digest as hex around a colon, so that a check
 * can hash again with the same salt.
 */
import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto';

export function hashPassword(password: string, salt = randomBytes(16)): string {
  return `${salt.toString('hex')}:${scryptSync(password, salt, 32, { N: 4096 }).toString('hex')}`;
}

export function isPassword(password: string, hash: string): boolean {
  const salt = Buffer.from(hash.split(':')[0] ?? '', 'hex');
  // timingSafeEqual throws on unequal lengths, so the hash must come from hashPassword.
  return timingSafeEqual(Buffer.from(hashPassword(password, salt)), Buffer.from(hash));
}
