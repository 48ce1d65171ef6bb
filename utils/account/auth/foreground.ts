import { currentAppState, onAppStateChange } from '@/platform/app-state';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { getMemberTicketConfig } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';

/** Any call with the member's token will do: it renews the token, or finds that the session is over. */
async function verifySession(): Promise<void> {
  const { ok, httpStatus, errorCode } = await callWithMemberAuth(getMemberTicketConfig);
  if (errorCode !== 'NO_MEMBER_TOKEN') logApp('info', '[VPN-285.resume.verify] land', { ok, http: httpStatus });
}

/** From now on, looks after the tokens whenever the app comes back to the foreground. */
export function verifySessionOnReturn(): void {
  let before = currentAppState();
  onAppStateChange((state) => {
    const wasAway = before === 'background' || before === 'inactive';
    before = state;
    // A phone may also tell of a start, which has nothing to verify yet.
    if (state !== 'active' || !wasAway) return;
    void connectionManager.ensureFreshAccessToken({ reason: 'resume' });
    void verifySession();
  });
}
