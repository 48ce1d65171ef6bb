import { computeJwtRemainingSec, parseJwtPayload } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import { fireMarker } from '@/utils/fire-marker';
import type { RefreshFlightResult } from './outcome';
import { requestTokenRefresh } from './refresh-request';

type RenewedTokenListener = (refreshToken: string, isAnonymous: boolean) => Promise<void>;

let renewedTokenListener: RenewedTokenListener = () => Promise.resolve();

/** Registers the quick sign-in store, which follows every rotation of the refresh token. */
export function setRenewedTokenListener(listener: RenewedTokenListener): void {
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

async function refresh(): Promise<RefreshFlightResult> {
  const result = await requestTokenRefresh({ revocationSource: 'legacy_refresh' });
  if (result.outcome === 'missing') fireLogoutMarkerFromApiInterceptor401('no_refresh_token');
  if (result.outcome === 'invalid' && !result.rejection?.isRevoked) {
    fireLogoutMarkerFromApiInterceptor401('refresh_failed');
  }
  if (result.outcome === 'refreshed') {
    await renewedTokenListener(result.refreshToken, Boolean(parseJwtPayload(result.token)?.['isAnonymous']));
  }
  return result;
}

/** Renews the tokens of a brand without member sign-in. Never rejects. */
export async function refreshLegacyTokens(): Promise<RefreshFlightResult> {
  try {
    return await refresh();
  } catch {
    return { outcome: 'retryable' }; // The caller's own request reports what is wrong with the network.
  }
}
