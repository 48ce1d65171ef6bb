import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { CONCURRENT_CONNECTION_LIMIT } from '@/utils/member-api';
import { createMemberAutoRecover } from '@/utils/member-connection/auto-recover';
import { isServiceRefusal, MemberConnectError } from '@/utils/member-connection/connect';
import { getPlainNetwork } from '@/utils/network-state';
import { APP_VERSION_TOO_OLD } from '@/utils/version-check';
import type { AutoRecoverRound } from '../connect/round';
import type { DashboardContext } from '../context';
import { VPN413_UNHEALED } from '../heal/rules';
import { connectGateOf } from '../plan/derived';
import { isConnected, selectedNodeId } from '../state';
import { isUnanswered, outageWaitMs } from './outage';

/** Another connect does not help against these. */
const HOPELESS: Partial<Record<string, string>> = {
  [APP_VERSION_TOO_OLD]: 'version_too_old',
  [CONCURRENT_CONNECTION_LIMIT]: 'concurrent_limit',
  [VPN413_UNHEALED]: 'unhealed',
};

/** An arming that has come to nothing is followed by the next within this time, as far as its limits allow. */
const NEXT_TRY_MS = 30_000;
/** So soon after the service's return the tunnel is back. */
const LONGEST_OUTAGE_WAIT_MS = 60_000;

/** Brings a lost connection back as soon as there is a network and the app is in front, for as long as it is wanted. */
export function createAutoRecover({ store, held, clock, events, rebuild, actions }: DashboardContext) {
  /** What was lost and is still wanted. */
  let lost: { nodeId: number | null } | null = null;
  /** Nothing has healed the lost connection's node, but another one may do. */
  let needsOtherNode = false;
  /** Tries in a row to which the service gave no answer. */
  let unanswered = 0;
  const nextTry = createTimerSlot(clock);

  function preflight(): string | null {
    const state = store.get();
    // The app has come to the front, and its screen comes next.
    if (!held.hasScreen) return 'busy';
    if (!held.isFocused) return 'not_focused';
    if (state.isVpnConnected) return 'already_connected';
    if (rebuild.running()) return 'busy';
    const { blocked, reason } = connectGateOf(state);
    return blocked ? `gate_${reason}` : null;
  }

  const memberAutoRecover = createMemberAutoRecover({
    clock,
    // With our tunnel down, a VPN is another app's, which the member has just turned on.
    subscribe: (listener) => getPlainNetwork()?.addEventListener(listener) ?? null,
    fetchState: async () => (await getPlainNetwork()?.fetch()) ?? null,
    isForeground: () => held.appStateNow !== 'background',
    preflight,
    onFire: (nodeId) => void actions.connect.handleStart({ nodeId, isRepeat: unanswered > 0 }),
    onMarker: (name, fields) => logApp('info', `[VPN599] ${name}`, fields),
  });

  function letGo(): void {
    lost = null;
    needsOtherNode = false;
    unanswered = 0;
    nextTry.clear();
  }

  function cancelAutoRecover(reason: string): void {
    letGo();
    memberAutoRecover.cancel(reason);
  }

  function noteLost(nodeId: number | null, error: unknown): void {
    const refusal = error instanceof MemberConnectError ? HOPELESS[error.errorCode] : undefined;
    if (!refusal) return bringBack(nodeId);
    letGo();
    needsOtherNode = refusal === 'unhealed';
    memberAutoRecover.decline(refusal);
  }

  function bringBack(nodeId: number | null): void {
    letGo();
    lost = { nodeId };
    memberAutoRecover.arm(lost);
    planNextTry();
  }

  function planNextTry(): void {
    nextTry.set(unanswered > 0 ? outageWaitMs(unanswered, LONGEST_OUTAGE_WAIT_MS) : NEXT_TRY_MS, () => {
      planNextTry();
      tryAgain();
    });
  }

  function tryAgain(): void {
    if (lost && !memberAutoRecover.isArmed() && !rebuild.running()) memberAutoRecover.arm(lost);
  }

  /** A connect has failed: the member's own, or with a round the app's. */
  function noteConnectFailed(error: unknown, round?: AutoRecoverRound): void {
    if (!lost) return;
    const isOutage = isUnanswered(error);
    // The rounds are limited because of tunnels that open and soon die.
    if (isOutage && round) memberAutoRecover.takeBackRound();
    unanswered = isOutage ? unanswered + 1 : 0;
    // One that is armed already waits for a node that the member has picked since.
    if (!isOutage && isServiceRefusal(error) && !memberAutoRecover.isArmed()) letGo();
    else planNextTry();
  }

  /** A member who picks another node still wants a connection, now to that one. Leaving the choice to the app is no pick. */
  function followPick(): Stop {
    let picked = selectedNodeId(store.get());
    return store.watch(selectedNodeId, (nodeId) => {
      if (nodeId === null || nodeId === picked) return;
      picked = nodeId;
      if (!lost && !needsOtherNode) return;
      memberAutoRecover.cancel('node_changed');
      memberAutoRecover.resetRounds();
      bringBack(nodeId);
    });
  }

  const start = (): Stop =>
    stopAll(
      followPick(),
      events.on('lost', ({ nodeId, error }) => noteLost(nodeId, error)),
      events.on('appState', ({ state }) => {
        memberAutoRecover.onAppStateChange(state);
        if (state === 'active') tryAgain();
      }),
      events.on('focus', tryAgain),
      // Another network may reach the service.
      store.watch(({ isOnline, networkType }) => isOnline && networkType, tryAgain),
      // Also one that the system has started: should it end, that is no loss of the connection before.
      store.watch(isConnected, (isUp) => isUp && cancelAutoRecover('already_connected')),
      events.on('opened', ({ isByMember }) => isByMember && memberAutoRecover.resetRounds()),
      () => cancelAutoRecover('unmount'),
    );

  return {
    cancelAutoRecover,
    noteConnectFailed,
    /** The node of a lost connection that is still wanted. */
    lostNodeId: (): number | null => lost?.nodeId ?? null,
    /** A connect of the member's own goes first. Should it fail, the lost connection is still wanted. */
    standAside: () => memberAutoRecover.cancel('manual_connect'),
    decline(reason: string): void {
      letGo();
      memberAutoRecover.decline(reason);
    },
    noteRoundIssued: memberAutoRecover.noteRoundIssued,
    start,
  };
}
