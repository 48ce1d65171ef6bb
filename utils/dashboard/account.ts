import { asFiniteNumber } from '@/utils/check';
import { parseJwtPayload } from '@/utils/jwt';

/** The account that a member's access token stands for. */
export function memberAccountOf(token: string | null): number | null {
  return token === null ? null : asFiniteNumber(parseJwtPayload(token)?.['memberAccountId']);
}
