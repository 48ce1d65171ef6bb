import { createTimerSlot } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { APP_VERSION_TOO_OLD_TOAST } from '@/utils/member-connection/connect';
import type { MemberRtGiveUpPage } from '@/utils/member-connection/rt-detector';
import { APP_VERSION_TOO_OLD } from '@/utils/version-check';
import type { DashboardContext } from '../context';
import { isSubscribed } from '../plan/derived';
import { keloNoNodeToast } from '../plan/gate';

const RT_GIVEUP_RETRY_MS = 60_000;
const RT_GIVEUP_TOAST = '节点拒绝了这次连接的授权，已自动重新连接 2 次仍然不行，请稍后再试或换一个服务器。';

/** New tickets have not helped: the tunnel is stopped as if by the member, who is told why. */
export function createGiveUp({ store, held, clock, inputs, actions }: DashboardContext) {
  const rtGiveUpRetryTimer = createTimerSlot(clock);

  function explain(page: MemberRtGiveUpPage, refusal: string): string {
    if (page !== 'no-entitlement') return RT_GIVEUP_TOAST;
    return refusal === APP_VERSION_TOO_OLD ? APP_VERSION_TOO_OLD_TOAST : keloNoNodeToast(isSubscribed(store.get()));
  }

  /** `refusal` is what the service said when it last refused a ticket for good. */
  async function giveUpMemberRt(page: MemberRtGiveUpPage, refusal = '', retry = false): Promise<void> {
    const generation = held.sessionGeneration;
    await actions.close.handleUserDisconnect();
    if (held.sessionGeneration !== generation) {
      return inputs.get().showToast(explain(page, refusal), 'error');
    }
    logApp('warn', 'member_rt_giveup_stop_skipped', { page, retry, handler: true });
    if (retry || rtGiveUpRetryTimer.isSet()) return;
    rtGiveUpRetryTimer.set(RT_GIVEUP_RETRY_MS, () => {
      if (store.get().isVpnConnected) void giveUpMemberRt(page, refusal, true);
    });
  }

  return { giveUpMemberRt, clearMemberRtStopRetry: rtGiveUpRetryTimer.clear };
}
