import { BRAND_FEATURES } from '@/utils/brand';
import { at, every, stopAll, type Stop } from '@/utils/common/timers';
import { memberAccountOf } from '@/utils/credentials/jwt';
import { onMemberEntitlementChanged } from '@/utils/member-api';
import { readBalanceCache } from '@/utils/plans/balance-cache';
import { during } from '@/utils/screen';
import type { DashboardContext } from '../context';
import { recall } from '../recall';
import { isConnected, whileConnected } from '../state';
import { createFreeTraffic } from './free-traffic';
import { readWhatIsMissing } from './missing';
import { endWithFreeTraffic, endWithPeriodQuota } from './teardown';

const TRAFFIC_REFRESH_MS = 30_000;
/** After a change the service may take a while to tell of it in all its answers. */
const LOOKS_AFTER_CHANGE_MS = [5_000, 15_000, 30_000, 61_000];

function followAccount({ inputs, events }: DashboardContext): Stop {
  return inputs.watch(
    ({ token }) => token,
    (token, previous) => {
      const account = memberAccountOf(token);
      if (account !== memberAccountOf(previous)) events.announce('accountChanged', { account });
    },
  );
}

/** Looks again when free traffic ends. By the text of the time: a newer reading of the same end is no new end. */
function refreshAtExpiry({ store, clock }: DashboardContext, refresh: () => void): Stop {
  return during(
    store,
    ({ isVpnConnected, freeTraffic }) => (isVpnConnected && freeTraffic?.nextExpiresAt) || null,
    (endsAt) => {
      const time = Date.parse(endsAt);
      return Number.isNaN(time) ? () => undefined : at(time, refresh, clock);
    },
  );
}

/** Looks again after he has bought or redeemed something. Until then the service may have named no nodes to him. */
function followChange({ store, clock, actions }: DashboardContext, refresh: () => void): Stop {
  function look(): void {
    refresh();
    if (store.get().memberNodes.length === 0) void actions.nodes.loadNodeList();
  }
  return during(
    store,
    ({ planChangedAt }) => planChangedAt,
    (changedAt) => stopAll(...LOOKS_AFTER_CHANGE_MS.map((afterMs) => at(changedAt + afterMs, look, clock))),
  );
}

/** What the member may still use, and the end of his tunnel when that is nothing. */
export const planStory = (context: DashboardContext) => {
  const { store, held, clock, events, actions } = context;
  const freeTraffic = createFreeTraffic(context);
  const refresh = () => freeTraffic.performFreeTrafficRefresh();

  async function recallBalance(): Promise<void> {
    const cachedFreeTraffic = await readBalanceCache(clock.now());
    if (held.isLive) store.set({ cachedFreeTraffic });
  }

  function countConnection(isUp: boolean): void {
    if (isUp) held.connectEpoch += 1;
    refresh();
  }

  function start(): Stop {
    if (BRAND_FEATURES.promoCode) recall('balance', recallBalance);
    return stopAll(
      events.on('shown', refresh),
      // A new connection has its number before anybody asks whether a reading is recent enough to end it.
      store.watch(isConnected, countConnection),
      endWithFreeTraffic(context),
      endWithPeriodQuota(context),
      during(store, whileConnected, () => every(TRAFFIC_REFRESH_MS, refresh, clock)),
      readWhatIsMissing(context, freeTraffic.readAgain),
      refreshAtExpiry(context, refresh),
      followChange(context, refresh),
      followAccount(context),
      freeTraffic.start(),
      events.on('focus', refresh),
      onMemberEntitlementChanged(() => {
        freeTraffic.noteEntitlementChange();
        actions.nodes.refreshNodeListThrottled('entitlement');
      }),
      events.on('appState', ({ state, wasActive }) => {
        if (state === 'active' && !wasActive) freeTraffic.performFreeTrafficRefresh('foreground');
      }),
    );
  }

  return { ...freeTraffic, start };
};
