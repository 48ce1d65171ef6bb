import { wallTimeout } from '@/utils/common/deadline';
import { stopAll, type Stop } from '@/utils/common/timers';
import {
  memberConnectGen,
  noteMemberTerminalClose,
  notifyMemberDisconnect,
  type TerminalClose,
} from '@/utils/member-connection/session';
import { closeAllTimerWindows } from '@/utils/tunnel/timer-window';
import type { DashboardContext } from '../context';

const NOTICE_WAIT_MS = 3_000;

/** The service counts a ticket as a connected device until it ends, or until it hears that no tunnel uses it. */
export function createPlace({ store, events, rebuild }: DashboardContext) {
  let close: TerminalClose | undefined;
  let reason: string | null = null;
  /** The close has failed, and the tunnel that it has left may run on until it is found down or another has opened. */
  let isLeft = false;

  /** A tunnel that was given up is closed next, and tells of itself. */
  function isInUse(): boolean {
    const { isVpnConnected, reconnectState } = store.get();
    return isVpnConnected || isLeft || reconnectState === 'failed' || rebuild.running() !== null;
  }

  /** Lets the phone sleep afterwards, unless a new connect has begun. */
  async function giveBack(why: string): Promise<void> {
    if (isInUse()) return;
    const generation = memberConnectGen();
    const notice = notifyMemberDisconnect(why, close);
    close = undefined;
    try {
      await wallTimeout(notice, NOTICE_WAIT_MS, 'vpn635-disconnect');
    } catch {
      // The notice goes on by itself and logs how it ended.
    }
    if (memberConnectGen() === generation) closeAllTimerWindows(`close_${why}`);
  }

  const start = (): Stop =>
    stopAll(
      events.on('rebuildBegan', ({ road }) => {
        reason = null;
        close = road === 'close' ? noteMemberTerminalClose() : undefined;
      }),
      events.on('closeFailed', () => void (isLeft = true)),
      events.on('opened', () => void (isLeft = false)),
      events.on('closed', (ended) => {
        isLeft = false;
        reason = ended.reason;
        void giveBack(reason);
      }),
      events.on('rebuildEnded', ({ road, isKept }) => !isKept && void giveBack(reason ?? road)),
    );

  return { giveBack, start };
}
