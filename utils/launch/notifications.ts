import { push } from '@/platform/push';
import { asRecord } from '@/utils/common/check';
import { handleDeviceSessionRevoked } from '@/utils/credentials/device-session';
import { logApp } from '@/utils/logger';

/** Ends the session when the notification says that this device was signed out from elsewhere. */
function endRevokedSession(data: unknown, source: string): boolean {
  const { type, version } = asRecord(data) ?? {};
  if (type !== 'member_session_revoked' || version !== 1) return false;
  logApp('warn', '[VPN-285.push.revoked] fire', { source });
  void handleDeviceSessionRevoked(source);
  return true;
}

/** Returns the function that stops listening. */
export function listenForNotifications(openDashboard: () => void): () => void {
  const releases = [
    push?.onTapped((data) => {
      if (!endRevokedSession(data, 'push_response')) openDashboard();
    }),
    push?.onReceived((data) => void endRevokedSession(data, 'push_received')),
  ];
  return () => releases.forEach((release) => release?.());
}
