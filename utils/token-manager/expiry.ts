import { parseJwtPayload } from '@/utils/jwt';

/** A token without a readable payload counts as expired, one without an end never does. */
export function isExpired(token: string, now: number): boolean {
  const claims = parseJwtPayload(token);
  if (!claims) return true;
  const end = claims['exp'];
  return Boolean(end) && now >= Number(end) * 1000;
}
