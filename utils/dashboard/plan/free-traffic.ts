import { ANSWER_LAG_MS } from '@/settings/backend';
import { BRAND_FEATURES } from '@/utils/brand';
import { asRecord, type JsonRecord } from '@/utils/common/check';
import { isWithin } from '@/utils/common/clock';
import { createRefreshCoalescer } from '@/utils/common/single-flight';
import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { requestMemberReticket } from '@/utils/member-connection/reticket';
import { writeBalanceCache } from '@/utils/plans/balance-cache';
import {
  decideMemberEntitlementGain,
  fetchUsage,
  logUsageIncrease,
  quotaPolicyClass,
  quotaView,
  type Availability,
  type QuotaView,
} from '@/utils/plans/quota';
import { fetchRedeemRecords, type RedeemRecordsResult } from '@/utils/plans/redeem';
import { fetchMySubscription, readSubscription, subscriptionKnown } from '@/utils/plans/subscription';
import type { DashboardContext } from '../context';
import { currentQuotaView } from './derived';

type FreeTrafficTrigger = 'refresh' | 'foreground' | 'tab_home';

const REFRESH = '[VPN592] free_traffic.refresh';
const RECENT_MS = 30_000;

/** Keeps what the member may still use up to date. One refresh runs at a time. */
export function createFreeTraffic({ store, held, clock, events }: DashboardContext) {
  const freeTrafficCoalescer = createRefreshCoalescer({}, clock);
  const lastUsage = { lastAvailableBytes: null };
  let freeTrafficTrigger: FreeTrafficTrigger = 'refresh';
  let lastQuotaViewLog: string | null = null;
  let entitlementGainState: Availability = null;
  /** Purchases and redeemed codes; a refresh that began before one does not know of it. */
  let entitlementChanges = 0;
  /** When the last refresh began that told what the member may use. */
  let readAt = -Infinity;
  /** Ends with the newest refresh. */
  let latest = Promise.resolve();

  /** That nothing is left may be how things stood before he bought or redeemed something. */
  const isSettling = () => store.get().planChangedAt !== null;

  /** Shows a usage reply, asked for during the connection of that epoch. Null when it counts for nothing. */
  function applyUsage(usageData: JsonRecord, readingEpoch: number, trigger: string): QuotaView | null {
    const { subscription } = store.get();
    const mayBeEmpty = !subscriptionKnown(subscription) || quotaView(usageData, subscription).exhausted;
    if (isSettling() && mayBeEmpty) return null;
    store.set({ usageData, readingEpoch });
    const view = currentQuotaView(store.get());
    logUsageIncrease(lastUsage, view.availableBytes, trigger);
    return view;
  }

  function applyRecords(records: RedeemRecordsResult, epoch: number): void {
    if (!records.ok) return store.set({ freeTrafficFailed: true });
    const { totalRemainingMb: remainingMb, nextExpiresAt } = records;
    if (isSettling() && remainingMb <= 0) return store.set({ freeTrafficFailed: false });
    store.set({ freeTraffic: { remainingMb, nextExpiresAt, epoch }, freeTrafficFailed: false });
    // Only what the next start shows first depends on it.
    writeBalanceCache(records, clock.now()).catch(() => undefined);
  }

  /** The member may have a tunnel again: a running one needs a new ticket for it. */
  function askForTicket(trigger: string, status: string | null): void {
    const { isVpnConnected, memberConnectedNodeId } = store.get();
    const connected = isVpnConnected && memberConnectedNodeId !== null ? 1 : 0;
    const action = requestMemberReticket('entitlement_gained');
    const facts = `action=${action} connected=${connected} trigger=${trigger} sub=${status ?? '-'}`;
    logApp('info', `[VPN620] reticket reason=entitlement_gained ${facts}`);
  }

  function takeUsage(data: JsonRecord, epoch: number, trigger: string): void {
    const view = applyUsage(data, epoch, trigger);
    if (!view) return;
    const dataStatus = typeof data['dataStatus'] === 'string' ? data['dataStatus'] : null;
    const status = store.get().subscription?.status ?? null;
    const { next, gain } = decideMemberEntitlementGain(entitlementGainState, status, view, dataStatus);
    if (next || !isSettling()) entitlementGainState = next;
    if (gain) askForTicket(trigger, status);

    const { policy150, exhausted, expired, resetEligible, availableBytes } = view;
    const policy = quotaPolicyClass(data['quotaPolicy']);
    const summary = { policy150, exhausted, expired, resetEligible, dataStatus, policy };
    const text = JSON.stringify(summary);
    if (text === lastQuotaViewLog) return;
    lastQuotaViewLog = text;
    logApp('info', '[QUOTA] usage.view', { ...summary, availableBytes });
  }

  async function refresh(ticket: number, epoch: number, trigger: string): Promise<void> {
    const startedAt = clock.now();
    const changes = entitlementChanges;
    const [records, subscription, usage] = await Promise.all([
      fetchRedeemRecords(),
      fetchMySubscription(),
      fetchUsage(),
    ]);
    if (!held.isLive) return;
    if (!freeTrafficCoalescer.isCurrent(ticket)) {
      return logApp('info', REFRESH, { outcome: 'stale_dropped', epoch });
    }
    // Another refresh follows, which begins after the change.
    if (changes !== entitlementChanges) return;
    const known = readSubscription(subscription);
    const { subscription: before, planChangedAt } = store.get();
    // An older usage tells nothing of a plan that was bought since.
    const isNewPlan = before !== null && known?.subscriptionVersion !== before.subscriptionVersion;
    const isSettled = !isWithin(ANSWER_LAG_MS, planChangedAt ?? -Infinity, startedAt);
    const change = { ...(isNewPlan && { usageData: null }), ...(isSettled && { planChangedAt: null }) };
    // Without this reply nothing is settled: beside the plan from before, an empty reading would count.
    if (known) store.set({ subscription: known, ...change });
    const data = usage.ok ? asRecord(usage.data) : null;
    if (data) takeUsage(data, epoch, trigger);
    applyRecords(records, epoch);
    if (known && records.ok) readAt = startedAt;
  }

  async function run(ticket: number, epoch: number, trigger: string): Promise<void> {
    try {
      await refresh(ticket, epoch, trigger);
    } catch (error) {
      logApp('error', '[VPN592] free_traffic.refresh failed', error);
    }
    if (freeTrafficCoalescer.end(ticket) && held.isLive) await readAgain();
  }

  /** Ends when the service has told what the member may use now, or has failed to. Never rejects. */
  async function readAgain(label?: FreeTrafficTrigger): Promise<void> {
    if (!BRAND_FEATURES.promoCode) return;
    if (label) freeTrafficTrigger = label;
    const epoch = held.connectEpoch;
    // Both only rise, so the sum tells a change of either.
    const { outcome, ticket } = freeTrafficCoalescer.begin(epoch + entitlementChanges, clock.now());
    if (outcome !== 'start') {
      logApp('info', REFRESH, { outcome, epoch });
      return latest;
    }
    const trigger = freeTrafficTrigger;
    freeTrafficTrigger = 'refresh';
    logApp('info', REFRESH, { outcome, trigger, epoch });
    latest = run(ticket, epoch, trigger);
    return latest;
  }

  const performFreeTrafficRefresh = (label?: FreeTrafficTrigger): void => void readAgain(label);

  return {
    performFreeTrafficRefresh,
    readAgain,
    applyUsage,
    isReadingRecent: () => isWithin(RECENT_MS, readAt, clock.now()),

    noteEntitlementChange(): void {
      entitlementChanges += 1;
      readAt = -Infinity;
      const forgotten = { freeTraffic: null, cachedFreeTraffic: null, freeTrafficFailed: false, usageData: null };
      store.set({ ...forgotten, planChangedAt: clock.now() });
      performFreeTrafficRefresh();
    },

    /** The next reading that shows an entitlement counts as a gain, and asks for a new ticket. */
    awaitEntitlementGain: (): void => void (entitlementGainState = false),
    start: (): Stop =>
      stopAll(
        events.on('accountChanged', () => void (entitlementGainState = null)),
        // Its ticket is for all that he has by now.
        events.on('opened', () => void (entitlementGainState = null)),
      ),
  };
}
