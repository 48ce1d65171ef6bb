import { isWithin } from '@/utils/common/clock';
import { createSingleFlight } from '@/utils/common/single-flight';
import { createTimerSlot, every, stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { consumeMemberEntitlementChanged } from '@/utils/member-api';
import { during } from '@/utils/screen';
import {
  clearMemberRenewalCooldownExpiredHandler,
  resetMemberRenewalAutoRefetchCount,
  setMemberRenewalCooldownExpiredHandler,
  type RenewalCooldownExpiredHandler,
} from '@/utils/token-refresh';
import type { DashboardContext } from '../context';
import { isVpnBusy } from '../state';

const BACKGROUND_GAP_MS = 60_000;
const REFETCH_HOLD_MS = 30_000;

/** When the nodes are loaded. */
export function createNodeList({ store, clock, inputs, events, actions }: DashboardContext) {
  const nodeListSingleFlight = createSingleFlight({}, clock);
  let lastNodeListLoadAt = 0;
  let isNodeListLoaded = false;
  /** Runs while a refetch is under way that the connect actions wait for. */
  const refetchHold = createTimerSlot(clock);
  let catalogueRefetchSeq = 0;

  async function performNodeListLoad(): Promise<void> {
    isNodeListLoaded = false;
    isNodeListLoaded = await actions.lane.loadNodes();
    lastNodeListLoadAt = clock.now();
  }

  function logRefetch(triggerSource: string, more: object = {}): void {
    const nodesCached = store.get().memberNodes.length;
    logApp('info', '[VPN609] catalogue_refetch', { trigger_source: triggerSource, nodes_cached: nodesCached, ...more });
  }

  /** A plain call joins the load under way; a fresh one gets a load of its own after it. */
  function loadNodeList({ fresh = false }: { fresh?: boolean } = {}): Promise<void> {
    const { outcome, promise } = nodeListSingleFlight.run(inputs.get().token ?? '', performNodeListLoad, { fresh });
    logApp('info', '[VPN592] iplist', { outcome, fresh, lane: actions.lane.name });
    return promise;
  }

  function refreshNodeListThrottled(source: 'focus' | 'foreground' | 'tab_home' | 'entitlement'): void {
    if (isVpnBusy(store.get()) || store.get().isSwitchingNode) return;
    const forced = consumeMemberEntitlementChanged();
    const sinceLastMs = clock.now() - lastNodeListLoadAt;
    if (!forced && isWithin(BACKGROUND_GAP_MS, lastNodeListLoadAt, clock.now())) {
      return logApp('info', '[VPN592] iplist', { outcome: 'throttled', source, sinceLastMs });
    }
    logApp('info', '[NodeList] 背景刷新節點列表', { source, sinceLastMs, forced });
    void loadNodeList({ fresh: forced });
  }

  /** False when such a refetch is already under way. */
  function vpn609RefetchCatalogueGuarded(triggerSource: 'smart_button' | 'connect_button'): boolean {
    if (refetchHold.isSet()) return false;
    resetMemberRenewalAutoRefetchCount();
    const own = ++catalogueRefetchSeq;
    refetchHold.set(REFETCH_HOLD_MS, () => undefined);
    logRefetch(triggerSource);
    void loadNodeList({ fresh: true }).finally(() => own === catalogueRefetchSeq && refetchHold.clear());
    return true;
  }

  /** The service may be asked again after it refused to renew a member's sign-in for a while. */
  const handleRenewalCooldownExpired: RenewalCooldownExpiredHandler = ({ seq }) => {
    logRefetch('renewal_cooldown', { auto_refetch_seq: seq });
    void loadNodeList({ fresh: true });
  };

  function start(): Stop {
    setMemberRenewalCooldownExpiredHandler(handleRenewalCooldownExpired);
    return stopAll(
      events.on('shown', () => {
        lastNodeListLoadAt = clock.now();
        void loadNodeList();
      }),
      events.on('focus', () => refreshNodeListThrottled('focus')),
      events.on('appState', ({ state }) => state === 'active' && refreshNodeListThrottled('foreground')),
      // The next tap on connect would only say that there is none.
      store.watch(
        ({ isOnline }) => isOnline,
        (isOnline) => isOnline && store.get().hasError && void loadNodeList(),
      ),
      // A network that has only just come is often too young. Without a list the home page can name no node either.
      during(
        store,
        ({ isOnline, hasError }) => (isOnline && hasError) || null,
        () => every(BACKGROUND_GAP_MS, () => void loadNodeList(), clock),
      ),
      () => clearMemberRenewalCooldownExpiredHandler(handleRenewalCooldownExpired),
    );
  }

  return {
    loadNodeList,
    refreshNodeListThrottled,
    vpn609RefetchCatalogueGuarded,
    /** Whether the last load brought a list. */
    isNodeListLoaded: () => isNodeListLoaded,
    isRefetchingCatalogue: refetchHold.isSet,
    start,
  };
}
