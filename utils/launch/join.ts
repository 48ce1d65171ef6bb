import { fireMarker } from '@/utils/fire-marker';
import { notifyMemberDisconnect } from '@/utils/member-session';
import { setMemberDisconnectNotifier } from '@/utils/session-end';
import { setTunnelLockReporter } from '@/utils/tunnel-op';

/** Fills the places that services keep open for others which they cannot import themselves. */
export function joinServices(): void {
  setMemberDisconnectNotifier((reason) => notifyMemberDisconnect(reason));
  setTunnelLockReporter((event) => fireMarker('member-tunnel-lock', event));
}
