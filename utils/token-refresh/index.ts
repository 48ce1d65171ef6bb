import { API_DEFAULT_TIMEOUT_MS } from '@/settings/backend';
import { BRAND_FEATURES } from '@/utils/brand';
import { within } from '@/utils/common/deadline';
import { withRefreshInFlightCoordination } from './coordinator';
import { refreshLegacyTokens } from './legacy-refresh';
import { tryRefreshMemberToken } from './member-refresh';
import type { RefreshOutcome } from './outcome';

export { withRefreshInFlightCoordination } from './coordinator';
export { setRenewedTokenListener } from './legacy-refresh';
export { storeRenewed, type RefreshFlightResult, type RefreshOutcome, type TokenPair } from './outcome';
export { requestTokenRefresh } from './refresh-request';
export {
  clearMemberRenewalCooldownExpiredHandler,
  resetMemberRenewalAutoRefetchCount,
  setMemberRenewalCooldownExpiredHandler,
  type RenewalCooldownExpiredHandler,
} from './renewal-cooldown';

async function refresh(): Promise<RefreshOutcome> {
  if (BRAND_FEATURES.memberAuthEnabled) return tryRefreshMemberToken();
  try {
    return (await withRefreshInFlightCoordination('api_interceptor_401', refreshLegacyTokens)).outcome;
  } catch {
    return 'retryable'; // The refresh of another caller, which this one shared, has failed.
  }
}

/** Renews the session's tokens after the backend refused the access token. Never rejects, and does not wait for a late reply. */
export function tryRefreshToken(): Promise<RefreshOutcome> {
  return within(refresh(), API_DEFAULT_TIMEOUT_MS, 'retryable');
}
