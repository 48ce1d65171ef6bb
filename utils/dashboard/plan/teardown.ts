/*
 * Takes a running tunnel down when the member's free traffic or his period quota is used up. Both
 * watchers work alike: a selector turns the state into the reading that ends the connection, or
 * null, and a change of that value leads to closeForQuota. The selectors compare a reading's epoch
 * with held.connectEpoch, so a new connection must be counted before they run.
 */
import { BRAND_FEATURES } from '@/utils/brand';
import type { Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { deriveKeloQuotaTeardown, shouldTeardownPeriodQuota, type FreeTrafficReading } from '@/utils/plans/quota';
import { reconnectManager } from '@/utils/reconnect-manager';
import type { DashboardContext } from '../context';
import { liveMounts } from '../screens';
import type { DashboardState } from '../state';
import { currentQuotaView, decisiveFreeTraffic, isPeriodQuotaActive, paidVpnAccess } from './derived';
import { KELO_QUOTA_EXHAUSTED_TOAST } from './gate';

export function closeForQuota({ actions }: DashboardContext): void {
  // Stopped before the close, so that no reconnect brings back the tunnel that is being closed.
  reconnectManager.stop();
  // The close has told the member, and the next reading decides anew.
  actions.close.closeVpn('quota_expired').catch(() => undefined);
}

/**
 * Leaves the toast out, unlike the period quota; the log keeps the numbers the decision rests on.
 */
export function endWithFreeTraffic(context: DashboardContext): Stop {
  const { store, held, clock } = context;

  /** The reading that ends the connection; a newer one that does so too is tried again. */
  function endingReading(state: Readonly<DashboardState>): FreeTrafficReading | null {
    const verdict = deriveKeloQuotaTeardown({
      promoCodeBrand: BRAND_FEATURES.promoCode,
      isVpnConnected: state.isVpnConnected,
      freeTraffic: decisiveFreeTraffic(state),
      currentEpoch: held.connectEpoch,
      paidVpnAccess: paidVpnAccess(state),
    });
    return verdict.teardown ? verdict.reading : null;
  }

  return store.watch(endingReading, (reading) => {
    // The value also changes back to null, for instance once the tunnel is down, and then there is
    // nothing to end.
    if (!reading) return;
    const { epoch: readingEpoch, ...left } = reading;
    logApp('warn', '[VPN-65] kelo 免費額度耗盡（用罄/全部到期）→ 主動斷線', {
      ...left,
      readingEpoch,
      currentEpoch: held.connectEpoch,
      mountSeq: held.mountSeq,
      liveMounts: liveMounts(),
      isFocused: held.isFocused,
      uptimeSinceMountMs: clock.now() - held.mountedAtMs,
    });
    closeForQuota(context);
  });
}

export function endWithPeriodQuota(context: DashboardContext): Stop {
  const { store, held, inputs } = context;

  function endingUsage(state: Readonly<DashboardState>): DashboardState['usageData'] {
    const view = currentQuotaView(state);
    const { isVpnConnected, readingEpoch, usageData } = state;
    // An exhausted view counts just while the period quota is active.
    const periodExhausted = isPeriodQuotaActive(view) && view.exhausted;
    const currentEpoch = held.connectEpoch;
    const ends = shouldTeardownPeriodQuota({ isVpnConnected, periodExhausted, readingEpoch, currentEpoch });
    // Gives back the reading instead of true, so that a later one that is exhausted too counts as
    // a change and closes again.
    return ends ? usageData : null;
  }

  return store.watch(endingUsage, (usageData) => {
    if (!usageData) return;
    const { readingEpoch } = store.get();
    const { availableBytes } = currentQuotaView(store.get());
    const data = { readingEpoch, currentEpoch: held.connectEpoch, availableBytes };
    logApp('warn', '[QUOTA] period.exhausted.teardown', data);
    // Told before the close begins, since nothing here waits for the close to finish.
    inputs.get().showToast(KELO_QUOTA_EXHAUSTED_TOAST, 'info');
    closeForQuota(context);
  });
}
