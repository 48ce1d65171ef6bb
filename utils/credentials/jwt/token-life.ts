import { asFiniteNumber } from '@/utils/common/check';
import { parseJwtPayload } from './payload';

/** The token's end in seconds since the epoch; null when it names none. */
export function getTokenExp(token: string): number | null {
  return asFiniteNumber(parseJwtPayload(token)?.['exp']);
}

function remainingMs(token: string | null): number | null {
  const exp = token ? getTokenExp(token) : null;
  return exp === null ? null : exp * 1000 - Date.now();
}

export function isTokenExpiredNow(token: string): boolean {
  return (remainingMs(token) ?? Infinity) <= 0;
}

/** Negative once the token has expired; null when it names no end. */
export function computeJwtRemainingSec(token: string | null): number | null {
  const ms = remainingMs(token);
  return ms === null ? null : Math.round(ms / 1000);
}
