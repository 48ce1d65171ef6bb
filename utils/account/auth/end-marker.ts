import { currentAppState } from '@/platform/app-state';
import { computeJwtRemainingSec } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import { fireMarker } from '@/utils/fire-marker';

/** Why sessions end: the trigger under which the marker counts it, and what came of the renewal before. */
const ENDS = {
  explicit_logout: ['manual_logout', 'none'],
  startup_anonymous_session: ['session_cleared', 'none'],
  startup_expired_token_invalid_refresh: ['refresh_token_failed', 'refresh_failed'],
  startup_missing_access_invalid_refresh: ['refresh_token_failed', 'refresh_failed'],
  refresh_retry_invalid: ['refresh_token_failed', 'refresh_failed'],
  refresh_retry_missing_refresh_token: ['session_cleared', 'no_refresh_token'],
  token_expired_invalid_refresh: ['refresh_token_failed', 'refresh_failed'],
  token_expired_missing_refresh_token: ['token_full_expiry', 'no_refresh_token'],
  password_change_relogin_required: ['password_change_relogin_required', 'none'],
  password_change_session_invalid: ['password_change_session_invalid', 'none'],
} as const;

export type SessionEndReason = keyof typeof ENDS;

/** Call it while the tokens still stand. It tells of the legacy ones only: a member's are renewed by the calls that need them. */
export async function fireLogoutLifecycleMarker(reason: SessionEndReason): Promise<void> {
  const [trigger, renewal] = ENDS[reason];
  fireMarker('sprint55-auth-logout-lifecycle', {
    trigger,
    source: reason === 'explicit_logout' ? 'auth_context_signout' : 'auth_context_endsession',
    jwt_remaining_sec: computeJwtRemainingSec(tokenManager.getTokenSync()),
    renewal_attempted: renewal === 'refresh_failed',
    renewal_outcome: renewal,
    app_state: currentAppState(),
    app_state_source: 'appstate_ref',
    had_renewal_credential: (await tokenManager.getRefreshToken().catch(() => null)) !== null,
  });
}
