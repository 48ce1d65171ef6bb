/*
 * Makes and checks JSON Web Tokens under HMAC-SHA-256. Signing and reading both seal the text
 * "header.claims" with a random key that lives only in the closure of one mint, so a token from
 * another mint, or from before a restart, reads as null.
 */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { asFiniteNumber, asRecord, parseJson, type JsonRecord } from '@/utils/common/check';
import type { ServiceRequest } from './exchange';
import type { World } from './world';

const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');

export const bearerOf = ({ header }: ServiceRequest) => /^Bearer (.+)$/.exec(header('authorization') ?? '')?.[1] ?? '';

/** Signs access tokens and reads back those that it signed itself and that still hold. */
export function createTokenMint({ now }: World) {
  const key = randomBytes(32);
  const seal = (text: string) => createHmac('sha256', key).update(text).digest();

  return {
    sign(claims: JsonRecord, lifeMs: number): string {
      const issued = Math.floor(now() / 1000);
      // Whole seconds, rounded down: a life of 1,500 ms adds 1. Spread after the claims, these
      // times win over any `iat` or `exp` among them.
      const times = { iat: issued, exp: issued + Math.floor(lifeMs / 1000) };
      const content = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode({ ...claims, ...times })}`;
      return `${content}.${seal(content).toString('base64url')}`;
    },

    read(token: string): JsonRecord | null {
      const [head = '', claims = '', signature = ''] = token.split('.');
      const given = Buffer.from(signature, 'base64url');
      const wanted = seal(`${head}.${claims}`);
      // The lengths must be compared first, because `timingSafeEqual` throws on buffers of
      // different length.
      if (given.length !== wanted.length || !timingSafeEqual(given, wanted)) return null;
      const content = asRecord(parseJson(Buffer.from(claims, 'base64url').toString()));
      const expiry = asFiniteNumber(content?.['exp']);
      // The expiry itself is already too late: with `exp` 1000, the token holds until just before
      // 1,000,000 ms.
      return expiry !== null && expiry * 1000 > now() ? content : null;
    },
  };
}
