import { BRAND_FEATURES } from '@/utils/brand';
import { asRecord, asText } from '@/utils/common/check';
import { parseJwtPayload } from '@/utils/credentials/jwt';

export interface AuthSession {
  token: string;
  refreshToken: string | null;
  /** A free trial without an account. */
  isAnonymous: boolean;
}

export function buildSession(token: string, refreshToken: string | null): AuthSession {
  return { token, refreshToken, isAnonymous: Boolean(parseJwtPayload(token)?.['isAnonymous']) };
}

/** The session in the data of a reply; null when it brought no token. */
export function sessionOfReply(data: unknown): AuthSession | null {
  const { token, refreshToken } = asRecord(data) ?? {};
  const accessToken = asText(token);
  return accessToken ? buildSession(accessToken, asText(refreshToken)) : null;
}

/** Only a brand with a free trial has anonymous sessions. */
export function isAllowed({ isAnonymous }: AuthSession): boolean {
  return !isAnonymous || BRAND_FEATURES.enableFreeTrial;
}
