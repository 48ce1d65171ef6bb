import { httpRequest } from '@/platform/http';
import { API_DEFAULT_TIMEOUT_MS } from '@/settings/backend';
import { resolveCanonicalDeviceBinding, withoutEnabling } from '@/utils/account/quick-login';
import { apiHeaders, apiUrl } from '@/utils/backend/fetch';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { within } from '@/utils/common/deadline';
import { isTokenExpiredNow } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import { buildSession, isAllowed } from '../auth-session';
import type { SessionEndReason } from '../end-marker';
import type { EndSession, Lane } from '../lane';
import type { SessionStore } from '../session-store';
import { changePassword } from './password-change';
import { signInBiometric } from './quick-sign-in';
import { releaseQuickSignIn } from './quick-switch';
import { SessionRenewal } from './renewal';
import { autoSignInAnonymous, signIn, signInAnonymous } from './sign-in';

async function logOut(): Promise<void> {
  const token = tokenManager.getTokenSync();
  const refreshToken = await tokenManager.getRefreshToken();
  if (!refreshToken) return;
  const headers = { 'Content-Type': 'application/json', ...apiHeaders(), ...(token && { Authorization: `Bearer ${token}` }) };
  const request = { method: 'POST', headers, body: JSON.stringify({ refreshToken }) };
  // A token that the backend does not hear of runs out by itself.
  httpRequest(apiUrl(apiRoutes[ROUTE_KEYS.logoutRoute]), request).catch(() => undefined);
}

/** The sign-in of brands without members: renewed in time, by password or with the phone's lock, or as a free trial. */
export class LegacyLane implements Lane {
  readonly restoresOffline = false;
  private readonly renewal: SessionRenewal;

  constructor(
    private readonly store: SessionStore,
    private readonly endSession: EndSession,
  ) {
    this.renewal = new SessionRenewal(store, (reason) => this.end(reason));
  }

  async restore(): Promise<void> {
    const epoch = tokenManager.getMutationEpoch('legacy');
    await tokenManager.initialize();
    const [token, refreshToken] = await Promise.all([tokenManager.getToken(), tokenManager.getRefreshToken()]);
    // A sign-in or a sign-out may have overtaken the reading.
    if (!tokenManager.isMutationEpoch(epoch, 'legacy')) return;
    if (!token) {
      if (!refreshToken) return autoSignInAnonymous(this.store);
      return this.renewal.renew('startup_missing_access_invalid_refresh', 'startup_missing_access_retryable_refresh');
    }
    const session = buildSession(token, refreshToken);
    if (!isAllowed(session)) return this.end('startup_anonymous_session');
    // Not stored again: that would void the refresh that an expired token has started, and with it a token of one use.
    this.store.change({ session });
    if (!refreshToken || !isTokenExpiredNow(token)) return;
    // With its session the app can be shown before the renewal has ended.
    const renewal = this.renewal.renew('startup_expired_token_invalid_refresh', 'startup_expired_token_retryable_refresh');
    await within(renewal, API_DEFAULT_TIMEOUT_MS, undefined);
  }

  renewOrEnd(notice: SessionEndReason | null): Promise<void> {
    return this.renewal.renewOrEnd(notice);
  }

  /** A free trial takes the place of a session that was refused. */
  private end(reason: SessionEndReason): Promise<void> {
    const next = () => autoSignInAnonymous(this.store);
    return this.endSession(reason, reason === 'refresh_retry_missing_refresh_token' ? undefined : next);
  }

  signOut(leave: (logOut: () => Promise<void>) => Promise<void>): Promise<void> {
    return withoutEnabling(async () => {
      // The revoke comes first: it needs the session, and when it fails nothing has been touched.
      const { keepsRefreshToken } = await releaseQuickSignIn(this.store);
      await leave(keepsRefreshToken ? () => Promise.resolve() : logOut);
    });
  }

  readonly signIn = (username: string, password: string) =>
    signIn(this.store, username, password, resolveCanonicalDeviceBinding);
  readonly signInAnonymous = () => signInAnonymous(this.store);
  readonly signInBiometric = () => signInBiometric(this.store);
  readonly changePassword = (currentPassword: string, newPassword: string) =>
    changePassword(this.store, this.renewal, currentPassword, newPassword);
}
