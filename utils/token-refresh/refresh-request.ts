import type { HttpReply } from '@/platform/http';
import { TOKEN_REFRESH_TIMEOUT_MS } from '@/settings/backend';
import { backendFetch } from '@/utils/backend/fetch';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { asRecord, asText, type JsonRecord } from '@/utils/common/check';
import { handleDeviceSessionRevoked, isDeviceSessionRevoked } from '@/utils/credentials/device-session';
import { tokenManager } from '@/utils/credentials/token-manager';
import { isRefusal, storeRenewed, type RefreshFlightResult } from './outcome';

interface RefreshOptions {
  /** Names the caller in the sign-out of a revoked device. */
  revocationSource: string;
  /** Takes a reply without a new refresh token for one that leaves the old one good. */
  mayKeepRefreshToken?: boolean;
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

function explain({ ok, status }: HttpReply, body: JsonRecord | null, source: string): RefreshResult {
  const isRevoked = isDeviceSessionRevoked(body);
  if (isRevoked) void handleDeviceSessionRevoked(`${source}${ok ? '_body_401' : '_401'}`);
  const code = body?.['code'];
  const outcome = isRevoked || isRefusal(status, code) ? 'invalid' : 'retryable';
  return { outcome, rejection: { isHttpFailure: !ok, code: ok ? code : status, msg: body?.['msg'], isRevoked } };
}

/**
 * Trades the stored refresh token for a new pair and stores that. Rejects when no readable reply comes, or the old
 * token cannot be read.
 * The token is good for one use, so call it only under `withRefreshInFlightCoordination`.
 */
export async function requestTokenRefresh(options: RefreshOptions): Promise<RefreshResult> {
  const { revocationSource, mayKeepRefreshToken = false, signal } = options;
  const epoch = tokenManager.getMutationEpoch('legacy');
  const isOvertaken = () => signal?.aborted === true || !tokenManager.isMutationEpoch(epoch, 'legacy');
  const oldRefreshToken = await tokenManager.getRefreshToken();
  if (isOvertaken()) return { outcome: 'aborted' };
  if (!oldRefreshToken) return { outcome: 'missing' };

  const reply = await backendFetch(apiRoutes[ROUTE_KEYS.tokenRefreshRoute], {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ refreshToken: oldRefreshToken }),
    timeoutMs: TOKEN_REFRESH_TIMEOUT_MS,
    sendOnce: true,
    signal,
  });
  // The refusal of a box on the way has a body of its own.
  const body = asRecord(await (reply.ok ? reply.json() : reply.json().catch(() => null)));
  if (isOvertaken()) return { outcome: 'aborted' };

  const data = asRecord(body?.['data']);
  const token = asText(data?.['token']);
  const refreshToken = asText(data?.['refreshToken']) ?? (mayKeepRefreshToken ? oldRefreshToken : null);
  if (!reply.ok || body?.['code'] !== 0 || !token || !refreshToken) return explain(reply, body, revocationSource);
  const isStored = await storeRenewed('legacy', epoch, { token, refreshToken });
  return isStored && !isOvertaken() ? { outcome: 'refreshed', token, refreshToken } : { outcome: 'aborted' };
}
