import { currentAppState } from '@/platform/app-state';
import { fireMarker } from '@/utils/fire-marker';

/** Why sessions end, and the name under which the marker counts it. */
const TRIGGERS = {
  explicit_logout: 'manual_logout',
  token_expired_missing_refresh_token: 'token_full_expiry',
  password_change_relogin_required: 'password_change_relogin_required',
  password_change_session_invalid: 'password_change_session_invalid',
} as const;

export type SessionEndReason = keyof typeof TRIGGERS;

/** Member tokens are renewed by the calls that need them, so nothing is left to renew at the end. */
export function markSessionEnd(reason: SessionEndReason): void {
  fireMarker('sprint55-auth-logout-lifecycle', {
    trigger: TRIGGERS[reason],
    source: reason === 'explicit_logout' ? 'auth_context_signout' : 'auth_context_endsession',
    jwt_remaining_sec: null,
    had_renewal_credential: false,
    renewal_attempted: false,
    renewal_outcome: reason === 'token_expired_missing_refresh_token' ? 'no_refresh_token' : 'none',
    app_state: currentAppState(),
    app_state_source: 'appstate_ref',
  });
}
