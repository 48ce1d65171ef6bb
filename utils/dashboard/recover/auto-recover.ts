import { isWithin } from '@/utils/common/clock';
import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { createMemberAutoRecover } from '@/utils/member-connection/auto-recover';
import { MemberConnectError, REFUSALS } from '@/utils/member-connection/connect';
import { getPlainNetwork } from '@/utils/network-state';
import { isConsentFailure } from '@/utils/tunnel/native-error';
import type { DashboardContext } from '../context';
import { VPN413_UNHEALED } from '../heal/rules';
import { connectGateOf } from '../plan/derived';
import { isConnected, selectedNodeId } from '../state';
import { isTurnedAway, outageWaitMs } from './outage';

const WANTED_FOR_MS = 600_000;
const LONGEST_WAIT_MS = 60_000;

interface Wish {
  nodeId: number | null;
  lostAt: number;
  /** Nothing has healed this node, but another one may do. */
  needsOtherNode?: boolean;
}

/**
 * Brings a lost connection back while the app is in front and has a network. The wish for it ends ten minutes after the
 * loss, also when the phone has slept through them. It ends sooner with a tunnel that is up, whoever has opened it; when
 * the member stops, signs out or leaves the last screen; and when the service turns him away. After that only a tap connects.
 */
export function createAutoRecover({ store, held, clock, events, rebuild, actions }: DashboardContext) {
  let wish: Wish | null = null;
  const nextTry = createTimerSlot(clock);

  const isWanted = (): boolean => wish !== null && isWithin(WANTED_FOR_MS, wish.lostAt, clock.now());

  function preflight(): string | null {
    const state = store.get();
    if (!isWanted()) return 'expired';
    if (!held.isFocused) return 'not_focused';
    if (state.isVpnConnected) return 'already_connected';
    if (rebuild.running()) return 'busy';
    const { blocked, reason } = connectGateOf(state);
    return blocked ? `gate_${reason}` : null;
  }

  const memberAutoRecover = createMemberAutoRecover({
    clock,
    // With our tunnel down, a VPN is another app's, which the member has just turned on. Only Android 9 tells so.
    subscribe: (listener) => getPlainNetwork()?.addEventListener(listener) ?? null,
    fetchState: async () => (await getPlainNetwork()?.fetch()) ?? null,
    isForeground: () => held.appStateNow !== 'background',
    preflight,
    onFire: (nodeId) => void actions.connect.handleStart({ nodeId }),
    onMarker: (name, fields) => logApp('info', `[VPN599] ${name}`, fields),
  });

  function letGo(): void {
    wish = null;
    nextTry.clear();
  }

  function cancelAutoRecover(reason: string): void {
    letGo();
    memberAutoRecover.cancel(reason);
  }

  function decline(reason: string): void {
    letGo();
    memberAutoRecover.decline(reason);
  }

  function bringBack(next: Wish): void {
    wish = next;
    memberAutoRecover.arm(next);
    planNextTry(1);
  }

  /** However the last try has ended, the next one comes, but ever later. */
  function planNextTry(tries: number): void {
    nextTry.set(outageWaitMs(tries, LONGEST_WAIT_MS), () => {
      if (!isWanted()) return;
      tryAgain();
      planNextTry(tries + 1);
    });
  }

  function tryAgain(): void {
    if (!wish || wish.needsOtherNode || !isWanted()) return;
    if (!memberAutoRecover.isArmed() && !rebuild.running()) memberAutoRecover.arm(wish);
  }

  function noteLost(nodeId: number | null, error: unknown): void {
    if (isConsentFailure(error)) return decline('no_consent');
    const lostAt = clock.now();
    const code = error instanceof MemberConnectError ? error.errorCode : '';
    if (code === VPN413_UNHEALED) {
      decline('unhealed');
      wish = { nodeId, lostAt, needsOtherNode: true };
      return;
    }
    const refusal = REFUSALS[code]?.endsRecovery;
    if (refusal) decline(refusal);
    else bringBack({ nodeId, lostAt });
  }

  /** The wish goes over to a node that the member picks, and ends no later. Leaving the choice to the app is no pick. */
  function followPick(): Stop {
    let picked = selectedNodeId(store.get());
    return store.watch(selectedNodeId, (nodeId) => {
      if (nodeId === null || nodeId === picked) return;
      picked = nodeId;
      if (!wish || !isWanted()) return;
      memberAutoRecover.cancel('node_changed');
      memberAutoRecover.resetRounds();
      bringBack({ nodeId, lostAt: wish.lostAt });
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
      events.on('hidden', () => cancelAutoRecover('unmount')),
      () => cancelAutoRecover('unmount'),
    );

  return {
    cancelAutoRecover,
    decline,
    isWanted,
    /** A connect of the member's own goes first. Should it fail, the lost connection is still wanted. */
    standAside: () => memberAutoRecover.cancel('manual_connect'),
    noteConnectFailed(error: unknown): void {
      // One that is armed already waits for a node that the member has picked since.
      if (isTurnedAway(error) && !memberAutoRecover.isArmed()) letGo();
    },
    noteRoundIssued: memberAutoRecover.noteRoundIssued,
    start,
  };
}
