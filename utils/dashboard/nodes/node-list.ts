import { createSingleFlight } from '@/utils/common/single-flight';
import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { memberAccountOf } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import {
  clearMemberRenewalCooldownExpiredHandler,
  resetMemberRenewalAutoRefetchCount,
  setMemberRenewalCooldownExpiredHandler,
  type RenewalCooldownExpiredHandler,
} from '@/utils/token-refresh';
import { logApp } from '@/utils/logger';
import { consumeMemberEntitlementChanged } from '@/utils/member-api';
import { MemberConnectError, setMemberTicketIssuedObserver } from '@/utils/member-connection/connect';
import { getMemberNodeCatalogue } from '@/utils/member-connection/nodes';
import type { DashboardContext } from '../context';
import { isVpnBusy } from '../state';
import { missingProfileOf } from './missing-profile';
import { buildMemberProbeItems } from './probe-items';

const BACKGROUND_GAP_MS = 60_000;
const REFETCH_HOLD_MS = 30_000;

/** When the nodes are loaded, on either lane; and the way of a member's nodes from the service to the screen. */
export function createNodeList(context: DashboardContext) {
  const { store, held, clock, inputs, events, actions, isMemberLane } = context;
  const missingProfile = missingProfileOf(context);
  const nodeListSingleFlight = createSingleFlight({}, clock);
  let lastNodeListLoadAt = 0;
  let isNodeListLoaded = false;
  /** Runs while a refetch is under way that the connect actions wait for. */
  const refetchHold = createTimerSlot(clock);
  let catalogueRefetchSeq = 0;

  async function showCatalogue(account: number | null): Promise<void> {
    const { nodes, version } = await getMemberNodeCatalogue();
    // Another member has signed in meanwhile, who must not see these.
    if (memberAccountOf(inputs.get().token) !== account) return load();
    missingProfile.cancelClear(nodes.length);
    missingProfile.resetPnfStreak('catalogue_ok');
    isNodeListLoaded = true;
    store.set({ memberNodes: nodes, hasError: false });
    logApp('info', 'member 節點列表載入成功', { source: 'member', count: nodes.length, version });
    const probes = buildMemberProbeItems(nodes);
    // What cannot be measured is shown without a distance.
    if (probes.length > 0) inputs.get().latencies.measureAll(probes, { source: 'fresh' }).catch(() => undefined);
  }

  function noteFailure(error: unknown): void {
    const code = error instanceof MemberConnectError ? error.errorCode : 'MEMBER_NODES_FAILED';
    logApp('warn', 'member 節點列表載入失敗', { code });
    // The end of the sign-in leads to its screen.
    if (code === 'MEMBER_NOT_LOGGED_IN') return tokenManager.notifyTokenExpired();
    if (code === 'MEMBER_SERVICE_PROFILE_NOT_FOUND') return missingProfile.note(error);
    // Nodes that are shown already stay.
    store.set({ hasError: code !== 'NO_ENTITLEMENT' && store.get().memberNodes.length === 0 });
  }

  async function load(): Promise<void> {
    store.set({ isLoading: true, hasError: false });
    isNodeListLoaded = false;
    try {
      await showCatalogue(memberAccountOf(inputs.get().token));
    } catch (error) {
      if (held.isLive) noteFailure(error);
    } finally {
      lastNodeListLoadAt = clock.now();
      store.set({ isLoading: false });
    }
  }

  async function loadRows(): Promise<void> {
    isNodeListLoaded = await actions.rows.loadRows();
    lastNodeListLoadAt = clock.now();
  }

  const performNodeListLoad = isMemberLane ? load : loadRows;

  function logRefetch(triggerSource: string, more: object = {}): void {
    const nodesCached = store.get().memberNodes.length;
    logApp('info', '[VPN609] catalogue_refetch', { trigger_source: triggerSource, nodes_cached: nodesCached, ...more });
  }

  /** A plain call joins the load under way; a fresh one gets a load of its own after it. */
  function loadNodeList({ fresh = false }: { fresh?: boolean } = {}): Promise<void> {
    const { outcome, promise } = nodeListSingleFlight.run(inputs.get().token ?? '', performNodeListLoad, { fresh });
    logApp('info', '[VPN592] iplist', { outcome, fresh, lane: isMemberLane ? 'member' : 'legacy' });
    return promise;
  }

  function refreshNodeListThrottled(source: 'focus' | 'foreground' | 'tab_home'): void {
    if (isVpnBusy(store.get()) || store.get().isSwitchingNode) return;
    const forced = consumeMemberEntitlementChanged();
    const sinceLastMs = clock.now() - lastNodeListLoadAt;
    if (!forced && sinceLastMs < BACKGROUND_GAP_MS) {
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

  /** The service may be asked again after it refused to renew the sign-in for a while. */
  const handleRenewalCooldownExpired: RenewalCooldownExpiredHandler = ({ seq }) => {
    logRefetch('renewal_cooldown', { auto_refetch_seq: seq });
    void loadNodeList({ fresh: true });
  };

  function followMember(): Stop {
    const { resetPnfStreak, applyDeferredMemberNodesClear } = missingProfile;
    setMemberTicketIssuedObserver(() => resetPnfStreak('ticket_ok'));
    setMemberRenewalCooldownExpiredHandler(handleRenewalCooldownExpired);
    return stopAll(
      events.on('accountChanged', ({ account }) => resetPnfStreak(account === null ? 'logout' : 'account_changed')),
      events.on('closed', ({ reason, isTerminal }) => isTerminal && applyDeferredMemberNodesClear(reason)),
      () => {
        setMemberTicketIssuedObserver(null);
        clearMemberRenewalCooldownExpiredHandler(handleRenewalCooldownExpired);
        resetPnfStreak('session_end');
      },
    );
  }

  function start(): Stop {
    const ofLane = isMemberLane ? [followMember()] : [];
    return stopAll(
      events.on('shown', () => {
        lastNodeListLoadAt = clock.now();
        void loadNodeList();
      }),
      events.on('focus', () => refreshNodeListThrottled('focus')),
      events.on('appState', ({ state }) => state === 'active' && refreshNodeListThrottled('foreground')),
      ...ofLane,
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
