/*
 * Trades the stored refresh token for a new pair and tells the caller how that ended. The mutation
 * epoch read at the start ties the run to one sign-in: it is compared after the token is read and
 * after the reply, and goes along to storeRenewed, so a sign-in that changed meanwhile ends the
 * run as aborted. A reply that brings no usable pair goes to explainFailure, and whatever is
 * thrown becomes a retryable result.
 */
import { API_DEFAULT_TIMEOUT_MS } from '@/settings/backend';
import { backendFetch } from '@/utils/backend/fetch';
import { apiRoutes } from '@/utils/backend/runtime-config';
import { asRecord, asText, parseJson } from '@/utils/common/check';
import { handleDeviceSessionRevoked, isDeviceSessionRevoked } from '@/utils/credentials/device-session';
import { computeJwtRemainingSec, parseJwtPayload } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import { fireMarker } from '@/utils/fire-marker';
import { isRefusal, storeRenewed, type RefreshFlightResult } from './outcome';

export type RenewedTokenListener = (refreshToken: string, isAnonymous: boolean) => Promise<void>;

/**
 * Does nothing until a listener is registered, so a renewal needs no check for one.
 */
let renewedTokenListener: RenewedTokenListener = () => Promise.resolve();

/** Registers the quick sign-in store, which follows every rotation of the refresh token. */
export function setRenewedTokenListener(listener: RenewedTokenListener): void {
  // One listener at a time: a later registration takes the place of the earlier.
  renewedTokenListener = listener;
}

function fireLogoutMarkerFromApiInterceptor401(outcome: 'no_refresh_token' | 'refresh_failed'): void {
  const attempted = outcome === 'refresh_failed';
  fireMarker('sprint55-auth-logout-lifecycle', {
    trigger: 'unauthorized_401',
    source: 'api_interceptor_401',
    jwt_remaining_sec: computeJwtRemainingSec(tokenManager.getTokenSync()),
    had_renewal_credential: attempted,
    renewal_attempted: attempted,
    renewal_outcome: outcome,
    app_state: 'unknown',
    app_state_source: 'unavailable_in_api_interceptor',
  });
}

/**
 * The code is the HTTP status when the request failed, and the code in the body when the status
 * was fine.
 */
function explainFailure(isHttpFailure: boolean, code: unknown, body: unknown): RefreshFlightResult {
  // Looked at before the code, because a revoked session has its own handler and fires no logout
  // marker here.
  if (isDeviceSessionRevoked(body)) {
    void handleDeviceSessionRevoked(isHttpFailure ? 'legacy_refresh_401' : 'legacy_refresh_body_401');
    return { outcome: 'invalid' };
  }
  if (!isRefusal(code)) return { outcome: 'retryable' };
  fireLogoutMarkerFromApiInterceptor401('refresh_failed');
  return { outcome: 'invalid' };
}

async function refresh(): Promise<RefreshFlightResult> {
  const epoch = tokenManager.getMutationEpoch('legacy');
  const overtaken = () => !tokenManager.isMutationEpoch(epoch, 'legacy');
  const oldRefreshToken = await tokenManager.getRefreshToken();
  if (overtaken()) return { outcome: 'aborted' };
  if (!oldRefreshToken) {
    fireLogoutMarkerFromApiInterceptor401('no_refresh_token');
    return { outcome: 'missing' };
  }
  const reply = await backendFetch(apiRoutes.b, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ refreshToken: oldRefreshToken }),
    timeoutMs: API_DEFAULT_TIMEOUT_MS,
  });
  // A body that cannot be read counts as empty text, so the status still decides.
  const body = asRecord(parseJson(await reply.text().catch(() => '')));
  // Comes before the reply is judged: a refusal of the old token must not end a newer sign-in.
  if (overtaken()) return { outcome: 'aborted' };
  const data = asRecord(body?.['data']);
  const [token, refreshToken] = [asText(data?.['token']), asText(data?.['refreshToken'])];
  if (!reply.ok) return explainFailure(true, reply.status, body);
  if (body?.['code'] !== 0 || !token || !refreshToken) return explainFailure(false, body?.['code'], body);
  if (!(await storeRenewed('legacy', epoch, { token, refreshToken }))) return { outcome: 'aborted' };
  // Told after the pair is stored, so an aborted run tells nothing.
  await renewedTokenListener(refreshToken, Boolean(parseJwtPayload(token)?.['isAnonymous']));
  return { outcome: 'refreshed', token, refreshToken };
}

/** Renews the tokens of a brand without member sign-in. Never rejects. */
export async function refreshLegacyTokens(): Promise<RefreshFlightResult> {
  try {
    return await refresh();
  } catch {
    return { outcome: 'retryable' }; // The caller's own request reports what is wrong with the network.
  }
}
