/*
 * Stops the tunnel through the ordinary disconnect action and shows the reason once the stop has
 * taken effect. The sign of that is a changed session generation; if it is unchanged, the stop
 * counts as skipped and one retry is set for a minute later. The returned clear function drops
 * that retry.
 */
import { createTimerSlot } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { APP_VERSION_TOO_OLD_TOAST } from '@/utils/member-connection/connect';
import type { MemberRtGiveUpPage } from '@/utils/member-connection/rt-detector';
import type { DashboardContext } from '../context';
import { isSubscribed } from '../plan/derived';
import { keloNoNodeToast } from '../plan/gate';

const RT_GIVEUP_RETRY_MS = 60_000;
const RT_GIVEUP_TOAST = '节点拒绝了这次连接的授权，已自动重新连接 2 次仍然不行，请稍后再试或换一个服务器。';

/** New tickets have not helped: the tunnel is stopped as if by the member, who is told why. */
export function createGiveUp({ store, held, clock, inputs, actions }: DashboardContext) {
  const rtGiveUpRetryTimer = createTimerSlot(clock);

  function explain(page: MemberRtGiveUpPage, isAppTooOld: boolean): string {
    if (page !== 'no-entitlement') return RT_GIVEUP_TOAST;
    return isAppTooOld ? APP_VERSION_TOO_OLD_TOAST : keloNoNodeToast(isSubscribed(store.get()));
  }

  async function giveUpMemberRt(page: MemberRtGiveUpPage, isAppTooOld = false, retry = false): Promise<void> {
    const generation = held.sessionGeneration;
    await actions.close.handleUserDisconnect();
    if (held.sessionGeneration !== generation) {
      return inputs.get().showToast(explain(page, isAppTooOld), 'error');
    }
    logApp('warn', 'member_rt_giveup_stop_skipped', { page, retry, handler: true });
    // A retry sets no further retry, and a second call leaves the waiting timer with the page it
    // was given first.
    if (retry || rtGiveUpRetryTimer.isSet()) return;
    rtGiveUpRetryTimer.set(RT_GIVEUP_RETRY_MS, () => {
      // The tunnel may have closed within the minute, and then nothing is left to stop.
      if (store.get().isVpnConnected) void giveUpMemberRt(page, isAppTooOld, true);
    });
  }

  return { giveUpMemberRt, clearMemberRtStopRetry: rtGiveUpRetryTimer.clear };
}
