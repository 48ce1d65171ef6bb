import { push } from '@/platform/push';
import { asRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { getMemberTicketConfig } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';

let asking: Promise<unknown> | null = null;

/**
 * Takes up a notification that says that this device was signed out from elsewhere. Any app on the phone can make one, and
 * a genuine one may be old, so it only has the service asked: a device that was revoked is signed out by the reply.
 */
function followRevocation(data: unknown, source: string): boolean {
  const { type, version } = asRecord(data) ?? {};
  if (type !== 'member_session_revoked' || version !== 1) return false;
  logApp('warn', '[VPN-285.push.revoked] fire', { source });
  asking ??= callWithMemberAuth(getMemberTicketConfig).finally(() => {
    asking = null;
  });
  return true;
}

/** Returns the function that stops listening. */
export function listenForNotifications(openDashboard: () => void): () => void {
  const releases = [
    push?.onTapped((data) => {
      if (!followRevocation(data, 'push_response')) openDashboard();
    }),
    push?.onReceived((data) => void followRevocation(data, 'push_received')),
  ];
  return () => releases.forEach((release) => release?.());
}
