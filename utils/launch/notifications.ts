import { push } from '@/platform/push';
import { asRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { verifySession } from './revocation';

/**
 * Takes up a notification that says that this device was signed out from elsewhere. Any app on the phone can make one, and
 * a genuine one may be old, so it only has the service asked.
 */
function followRevocation(data: unknown, source: string): boolean {
  const { type, version } = asRecord(data) ?? {};
  if (type !== 'member_session_revoked' || version !== 1) return false;
  logApp('warn', '[VPN-285.push.revoked] fire', { source });
  verifySession();
  return true;
}

/** Stays when the screens go, until the next ones listen: a tunnel outlives them, and a revoked device must not keep it. */
let stopHearing: (() => void) | undefined;

/** Returns the function that ends what needs a screen. */
export function listenForNotifications(openDashboard: () => void): () => void {
  stopHearing?.();
  stopHearing = push?.onReceived((data) => void followRevocation(data, 'push_received'));
  const stopTaps = push?.onTapped((data) => {
    if (!followRevocation(data, 'push_response')) openDashboard();
  });
  return () => stopTaps?.();
}
