import { stopAll, type Stop } from '@/utils/common/timers';
import { memberAccountOf } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';
import { MemberConnectError, setMemberTicketIssuedObserver } from '@/utils/member-connection/connect';
import { getMemberNodeCatalogue } from '@/utils/member-connection/nodes';
import type { DashboardContext } from '../context';
import { missingProfileOf } from './missing-profile';
import { buildMemberProbeItems } from './probe-items';

/** The way of a member's nodes from the service to the screen. */
export function createCatalogue(context: DashboardContext) {
  const { store, held, inputs, events } = context;
  const missingProfile = missingProfileOf(context);

  async function show(account: number | null): Promise<boolean> {
    const { nodes, version } = await getMemberNodeCatalogue();
    // Another member has signed in meanwhile, who must not see these.
    if (memberAccountOf(inputs.get().token) !== account) return load();
    missingProfile.cancelClear(nodes.length);
    missingProfile.resetPnfStreak('catalogue_ok');
    store.set({ memberNodes: nodes, hasError: false });
    logApp('info', 'member 節點列表載入成功', { source: 'member', count: nodes.length, version });
    const probes = buildMemberProbeItems(nodes);
    // What cannot be measured is shown without a distance.
    if (probes.length > 0) inputs.get().latencies.measureAll(probes, { source: 'fresh' }).catch(() => undefined);
    return true;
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

  /** Answers whether the list came. Never rejects. */
  async function load(): Promise<boolean> {
    store.set({ isLoading: true, hasError: false });
    try {
      return await show(memberAccountOf(inputs.get().token));
    } catch (error) {
      if (held.isLive) noteFailure(error);
      return false;
    } finally {
      store.set({ isLoading: false });
    }
  }

  function start(): Stop {
    const { resetPnfStreak, applyDeferredMemberNodesClear } = missingProfile;
    setMemberTicketIssuedObserver(() => resetPnfStreak('ticket_ok'));
    return stopAll(
      events.on('accountChanged', ({ account }) => resetPnfStreak(account === null ? 'logout' : 'account_changed')),
      events.on('closed', ({ reason, isTerminal }) => isTerminal && applyDeferredMemberNodesClear(reason)),
      () => {
        setMemberTicketIssuedObserver(null);
        resetPnfStreak('session_end');
      },
    );
  }

  return { load, start };
}
