import { devConsole } from '@/platform/console';
import { parseJwtPayload } from '@/utils/credentials/jwt';

/** A token without a readable payload counts as expired, one without an end never does. */
export function isExpired(token: string, now: number): boolean {
  const claims = parseJwtPayload(token);
  if (!claims) return true;
  const end = claims['exp'];
  try {
    return Boolean(end) && now >= Number(end) * 1000;
  } catch (error) {
    // Not every JSON value converts to a number.
    devConsole.error('解析 JWT token 失败:', error);
    return true;
  }
}
