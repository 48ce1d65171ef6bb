import { BRAND_FEATURES } from '@/utils/brand';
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

/** Renews the session's tokens after the backend refused the access token. Never rejects. */
export async function tryRefreshToken(): Promise<RefreshOutcome> {
  if (BRAND_FEATURES.memberAuthEnabled) return tryRefreshMemberToken();
  try {
    return (await withRefreshInFlightCoordination('api_interceptor_401', refreshLegacyTokens)).outcome;
  } catch {
    return 'retryable'; // The refresh of another caller, which this one shared, has failed.
  }
}
