import { notifyMemberDisconnect } from '@/utils/member-session';
import { setMemberDisconnectNotifier } from '@/utils/session-end';

/** Fills the places that services keep open for others which they cannot import themselves. */
export function joinServices(): void {
  setMemberDisconnectNotifier((reason) => notifyMemberDisconnect(reason));
}
