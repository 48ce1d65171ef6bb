/*
 * Fetches redeem records, subscription and usage together and puts them into the store, so that
 * the dashboard can show the remaining traffic. The refresh service hands out a ticket and decides
 * whether a call starts now. When a run ends, the service may ask for another one. Answers of an
 * outdated ticket are dropped.
 */
import { BRAND_FEATURES } from '@/utils/brand';
import { asRecord, type JsonRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { decideMemberEntitlementGain, fetchUsage, quotaPolicyClass } from '@/utils/plans/quota';
import { fetchRedeemRecords, type RedeemRecordsResult } from '@/utils/plans/redeem';
import { fetchMySubscription, readSubscription } from '@/utils/plans/subscription';
import { writeBalanceCache } from '../balance-cache';
import type { Flow } from '../context';
import { applyUsage } from '../usage';

const REFRESH = '[VPN592] free_traffic.refresh';

/** Keeps what the member may still use up to date. One refresh runs at a time. */
export const freeTrafficFlow: Flow<'performFreeTrafficRefresh'> = (context) => {
  const { store, held, clock, services, actions } = context;

  function applyRecords(records: RedeemRecordsResult, epoch: number): void {
    // On a failed answer the earlier amount stays in the store and is only marked as failed.
    if (!records.ok) return store.set({ freeTrafficFailed: true });
    const { totalRemainingMb: remainingMb, nextExpiresAt } = records;
    store.set({ freeTraffic: { remainingMb, nextExpiresAt, epoch }, freeTrafficFailed: false });
    // Only what the next start shows first depends on it.
    writeBalanceCache(records, clock.now()).catch(() => undefined);
  }

  function takeUsage(data: JsonRecord, epoch: number, trigger: string): void {
    const view = applyUsage(context, data, epoch, trigger);
    const dataStatus = typeof data['dataStatus'] === 'string' ? data['dataStatus'] : null;
    // Read from the store, which refresh has just updated, so the status and the usage come from
    // the same round of answers.
    const status = store.get().subscription?.status ?? null;
    const { next, gain } = decideMemberEntitlementGain(held.entitlementGainState, status, view, dataStatus);
    // Kept even without a gain, because the next comparison starts from this state.
    held.entitlementGainState = next;
    if (gain) actions.handleEntitlementGained(trigger);

    const { policy150, exhausted, expired, resetEligible, availableBytes } = view;
    const policy = quotaPolicyClass(data['quotaPolicy']);
    const summary = { policy150, exhausted, expired, resetEligible, dataStatus, policy };
    const text = JSON.stringify(summary);
    // availableBytes is left out of the compared text. A view in which only the bytes have changed
    // is therefore not logged again, while a change of exhausted from false to true is.
    if (text === held.lastQuotaViewLog) return;
    held.lastQuotaViewLog = text;
    logApp('info', '[QUOTA] usage.view', { ...summary, availableBytes });
  }

  async function refresh(ticket: number, epoch: number, trigger: string): Promise<void> {
    // An answer that is not ok is handled by itself below, but a rejected request ends the whole
    // refresh and none of the three answers is used.
    const [records, subscription, usage] = await Promise.all([fetchRedeemRecords(), fetchMySubscription(), fetchUsage()]);
    if (!held.isMounted) return;
    // Checked after the wait and before the first write, so late answers cannot overwrite newer
    // ones.
    if (!services.freeTraffic.isCurrent(ticket)) {
      return logApp('info', REFRESH, { outcome: 'stale_dropped', epoch });
    }
    const known = readSubscription(subscription);
    // Has to come before takeUsage, which reads the subscription status from the store. An
    // unreadable answer leaves the known subscription in place.
    if (known) store.set({ subscription: known });
    const data = usage.ok ? asRecord(usage.data) : null;
    if (data) takeUsage(data, epoch, trigger);
    applyRecords(records, epoch);
  }

  function performFreeTrafficRefresh(label?: typeof held.freeTrafficTrigger): void {
    if (!BRAND_FEATURES.promoCode) return;
    // Stored before the service decides. If a run is already going, the label waits here and the
    // next run that starts is logged with it; a start then puts the default "refresh" back.
    if (label) held.freeTrafficTrigger = label;
    const epoch = held.connectEpoch;
    const { outcome, ticket } = services.freeTraffic.begin(epoch, clock.now());
    if (outcome !== 'start') return logApp('info', REFRESH, { outcome, epoch });
    const trigger = held.freeTrafficTrigger;
    held.freeTrafficTrigger = 'refresh';
    logApp('info', REFRESH, { outcome, trigger, epoch });
    refresh(ticket, epoch, trigger)
      .catch((error: unknown) => logApp('error', '[VPN592] free_traffic.refresh failed', error))
      .finally(() => {
        // Runs after success and failure alike, so the ticket is handed back either way. The
        // repeat passes no label and uses the one that was stored meanwhile.
        if (services.freeTraffic.end(ticket) && held.isMounted) performFreeTrafficRefresh();
      });
  }

  return { performFreeTrafficRefresh };
};
