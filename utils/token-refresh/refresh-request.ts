import { backendFetch } from '@/utils/backend/fetch';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { asRecord, asText, type JsonRecord } from '@/utils/common/check';
import { handleDeviceSessionRevoked, isDeviceSessionRevoked } from '@/utils/credentials/device-session';
import { tokenManager } from '@/utils/credentials/token-manager';
import { isRefusal, storeRenewed, type RefreshFlightResult } from './outcome';

interface RefreshOptions {
  timeoutMs: number;
  /** Names the caller in the sign-out of a revoked device. */
  revocationSource: string;
  /** Ends the request; nothing is stored once it has aborted. */
  signal?: AbortSignal;
}

/** A reply of the backend that holds no new tokens. */
interface RefreshRejection {
  isHttpFailure: boolean;
  /** The HTTP status when that is no success, else the envelope's code. */
  code: unknown;
  msg: unknown;
  isRevoked: boolean;
}

type RefreshResult = RefreshFlightResult & { rejection?: RefreshRejection };

function explain(isHttpFailure: boolean, code: unknown, body: JsonRecord | null, source: string): RefreshResult {
  const isRevoked = isDeviceSessionRevoked(body);
  if (isRevoked) void handleDeviceSessionRevoked(`${source}${isHttpFailure ? '_401' : '_body_401'}`);
  const outcome = isRevoked || isRefusal(code) ? 'invalid' : 'retryable';
  return { outcome, rejection: { isHttpFailure, code, msg: body?.['msg'], isRevoked } };
}

/**
 * Trades the stored refresh token for a new pair and stores that. Rejects when no readable reply comes.
 * The token is good for one use, so call it only under `withRefreshInFlightCoordination`.
 */
export async function requestTokenRefresh(options: RefreshOptions): Promise<RefreshResult> {
  const { timeoutMs, revocationSource, signal } = options;
  const epoch = tokenManager.getMutationEpoch('legacy');
  const isOvertaken = () => signal?.aborted === true || !tokenManager.isMutationEpoch(epoch, 'legacy');
  const oldRefreshToken = await tokenManager.getRefreshToken();
  if (isOvertaken()) return { outcome: 'aborted' };
  if (!oldRefreshToken) return { outcome: 'missing' };

  const reply = await backendFetch(apiRoutes[ROUTE_KEYS.tokenRefreshRoute], {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ refreshToken: oldRefreshToken }),
    timeoutMs,
    signal,
  });
  // A failure's status says enough when its body cannot be read.
  const body = asRecord(await (reply.ok ? reply.json() : reply.json().catch(() => null)));
  if (isOvertaken()) return { outcome: 'aborted' };
  if (!reply.ok) return explain(true, reply.status, body, revocationSource);

  const data = asRecord(body?.['data']);
  const [token, refreshToken] = [asText(data?.['token']), asText(data?.['refreshToken'])];
  if (body?.['code'] !== 0 || !token || !refreshToken) return explain(false, body?.['code'], body, revocationSource);
  const isStored = await storeRenewed('legacy', epoch, { token, refreshToken });
  return isStored && !isOvertaken() ? { outcome: 'refreshed', token, refreshToken } : { outcome: 'aborted' };
}
