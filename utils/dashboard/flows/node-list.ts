import { resetMemberRenewalAutoRefetchCount } from '@/utils/credentials/token-refresh';
import { logApp } from '@/utils/logger';
import { consumeMemberEntitlementChanged } from '@/utils/member-api';
import { MemberConnectError } from '@/utils/member-connection/connect';
import { getMemberNodeCatalogue } from '@/utils/member-connection/nodes';
import { leaveForSignIn, memberAccountOf } from '../account';
import type { Flow } from '../context';
import { buildMemberProbeItems } from '../node-probes';
import { missingProfileOf } from './missing-profile';

const BACKGROUND_GAP_MS = 60_000;
const REFETCH_HOLD_MS = 30_000;

/** The member's nodes, from the service to the screen. */
export const nodeListFlow: Flow<
  | 'loadNodeList'
  | 'refreshNodeListThrottled'
  | 'vpn609RefetchCatalogueGuarded'
  | 'handleRenewalCooldownExpired'
  | 'resetPnfStreak'
  | 'applyDeferredMemberNodesClear'
> = (context) => {
  const { store, held, clock, services, inputs, actions } = context;
  const missingProfile = missingProfileOf(context);

  async function showCatalogue(account: number | null): Promise<void> {
    const { nodes, version } = await getMemberNodeCatalogue();
    // Another member has signed in meanwhile, who must not see these.
    if (memberAccountOf(inputs.get().token) !== account) return load();
    missingProfile.cancelClear(nodes.length);
    actions.resetPnfStreak('catalogue_ok');
    held.isNodeListLoaded = true;
    store.set({ memberNodes: nodes, hasError: false });
    logApp('info', 'member 節點列表載入成功', { source: 'member', count: nodes.length, version });
    const probes = buildMemberProbeItems(nodes);
    // What cannot be measured is shown without a distance.
    if (probes.length > 0) inputs.get().latencies.measureAll(probes, { source: 'fresh' }).catch(() => undefined);
  }

  function noteFailure(error: unknown): void {
    const code = error instanceof MemberConnectError ? error.errorCode : 'MEMBER_NODES_FAILED';
    logApp('warn', 'member 節點列表載入失敗', { code });
    if (code === 'MEMBER_NOT_LOGGED_IN') return leaveForSignIn();
    if (code === 'MEMBER_SERVICE_PROFILE_NOT_FOUND') return missingProfile.note(error);
    // Nodes that are shown already stay.
    store.set({ hasError: code !== 'NO_ENTITLEMENT' && store.get().memberNodes.length === 0 });
  }

  async function load(): Promise<void> {
    store.set({ isLoading: true, hasError: false });
    held.isNodeListLoaded = false;
    try {
      await showCatalogue(memberAccountOf(inputs.get().token));
    } catch (error) {
      if (held.isMounted) noteFailure(error);
    } finally {
      held.lastNodeListLoadAt = clock.now();
      store.set({ isLoading: false });
    }
  }

  function logRefetch(triggerSource: string, more: object = {}): void {
    const nodesCached = store.get().memberNodes.length;
    logApp('info', '[VPN609] catalogue_refetch', { trigger_source: triggerSource, nodes_cached: nodesCached, ...more });
  }

  function loadNodeList({ fresh = false }: { fresh?: boolean } = {}): Promise<void> {
    const { outcome, promise } = services.nodeList.run(inputs.get().token ?? '', load, { fresh });
    logApp('info', '[VPN592] iplist', { outcome, fresh, lane: 'member' });
    return promise;
  }

  return {
    loadNodeList,

    refreshNodeListThrottled(source) {
      if (store.get().isVpnBusy) return;
      const forced = consumeMemberEntitlementChanged();
      const sinceLastMs = clock.now() - held.lastNodeListLoadAt;
      if (!forced && sinceLastMs < BACKGROUND_GAP_MS) {
        return logApp('info', '[VPN592] iplist', { outcome: 'throttled', source, sinceLastMs });
      }
      logApp('info', '[NodeList] 背景刷新節點列表', { source, sinceLastMs, forced });
      void loadNodeList({ fresh: forced });
    },

    vpn609RefetchCatalogueGuarded(triggerSource) {
      if (held.catalogueRefetchToken !== 0) return false;
      resetMemberRenewalAutoRefetchCount();
      const token = ++held.catalogueRefetchSeq;
      held.catalogueRefetchToken = token;
      const release = () => {
        if (held.catalogueRefetchToken === token) held.catalogueRefetchToken = 0;
      };
      const hold = clock.setTimer(release, REFETCH_HOLD_MS);
      logRefetch(triggerSource);
      void loadNodeList({ fresh: true }).finally(() => {
        clock.clearTimer(hold);
        release();
      });
      return true;
    },

    handleRenewalCooldownExpired({ seq }) {
      logRefetch('renewal_cooldown', { auto_refetch_seq: seq });
      void loadNodeList({ fresh: true });
    },

    resetPnfStreak: missingProfile.resetStreak,
    applyDeferredMemberNodesClear: missingProfile.applyClear,
  };
};
