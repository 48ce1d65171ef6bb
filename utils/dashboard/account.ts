import { asFiniteNumber } from '@/utils/common/check';
import { parseJwtPayload } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';

/** The account that a member's access token stands for. */
export function memberAccountOf(token: string | null): number | null {
  return token === null ? null : asFiniteNumber(parseJwtPayload(token)?.['memberAccountId']);
}

/** Ends a sign-in that has lost its token. The app then leads to the sign-in screen, which it shows to nobody else. */
export const leaveForSignIn = (): void => tokenManager.notifyTokenExpired();
