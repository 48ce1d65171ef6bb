import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { fireMarker } from '@/utils/fire-marker';
import { openTimerWindow } from '@/utils/tunnel/timer-window';
import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../context';
import { choiceAfter, keepOldNode, STILL_ON_OLD_NODE_TOAST, type NodeSwitchOrder } from './order';
import { performMemberSwitch } from './switch';

const SWITCH_DEBOUNCE_MS = 350;
const TIMER_WINDOW_MS = 5_000;
const MEMBER_SWITCH_DEFER_STEP_MS = 500;
const MEMBER_SWITCH_DEFER_MAX_TRIES = 20;

/** Of quick taps on nodes only the last one counts, and it lets a ticket refresh finish first. */
export function createSwitchRequests(context: DashboardContext) {
  const { store, clock, inputs, events, rebuild } = context;
  const memberSwitchTimer = createTimerSlot(clock);
  let before = store.get().choice;
  let cancel = memberSwitchTimer.clear;
  /** Looks again whether the refresh that a request waits for has ended. */
  let lookAgain: (() => void) | null = null;

  /** What the running tunnel was opened with; the choice may be a pick that waits for its turn. */
  const openedWith = () => (memberSwitchTimer.isSet() ? before : store.get().choice);

  /** A member's pick counts from his tap: should he stop before the switch is through, the next connect goes there. */
  function handleMemberSwitchNode(wish: Omit<NodeSwitchOrder, 'openedWith'>, choiceBefore = openedWith()): void {
    const { nodeId, isByMember } = wish;
    before = choiceBefore;
    const order = { ...wish, openedWith: before };
    if (isByMember) store.set({ choice: choiceAfter(order) });
    const stoppedBy = rebuild.watchForStop();
    let deferrals = 0;

    function mark(stage: string, result: string, reason: string): void {
      const source = isByMember ? 'user' : 'auto';
      fireMarker('vpn579-switch-deferred', { stage, node_id: nodeId, source, attempt: 0, result, reason });
    }

    function drop(result: 'failed' | 'skipped', reason: string): void {
      if (deferrals > 0 && store.get().memberSwitchTarget === nodeId) store.set({ memberSwitchTarget: null });
      mark('user_switch_dropped', result, reason);
      if (result === 'skipped') return;
      keepOldNode(context, order);
      if (isByMember) inputs.get().showToast(STILL_ON_OLD_NODE_TOAST, 'error');
    }

    function defer(): void {
      if (deferrals === MEMBER_SWITCH_DEFER_MAX_TRIES) return drop('failed', 'ticket_refresh_in_flight');
      if (deferrals === 0) {
        store.set({ memberSwitchTarget: nodeId });
        mark('user_switch_deferred', 'pending', 'ticket_refresh_in_flight');
      }
      deferrals += 1;
      lookAgain = decide;
      memberSwitchTimer.set(MEMBER_SWITCH_DEFER_STEP_MS, decide);
    }

    function decide(): void {
      lookAgain = null;
      const { isVpnConnected } = store.get();
      if (!isVpnConnected || stoppedBy()) {
        if (deferrals > 0) drop('skipped', isVpnConnected ? 'stopped' : 'not_connected');
        return;
      }
      if (rebuild.running() === 'refresh') return defer();
      if (rebuild.running() || hasTerminalCloseSinceLastOpen()) return drop('failed', 'latch_busy');
      void performMemberSwitch(context, order);
    }

    cancel();
    // He may put the phone away at once, and timers stand still then.
    const timerWindow = openTimerWindow('switch_request', TIMER_WINDOW_MS);
    cancel = () => {
      lookAgain = null;
      memberSwitchTimer.clear();
      timerWindow.close();
    };
    memberSwitchTimer.set(SWITCH_DEBOUNCE_MS, () => {
      decide();
      timerWindow.close();
    });
  }

  /** In the background the timer stands still as soon as the refresh has ended. */
  function endDeferral(): void {
    if (!lookAgain) return;
    memberSwitchTimer.clear();
    lookAgain();
  }

  return {
    handleMemberSwitchNode,
    openedWith,
    isWaiting: memberSwitchTimer.isSet,
    cancel: (): void => cancel(),
    start: (): Stop => stopAll(events.on('rebuildEnded', () => queueMicrotask(endDeferral)), () => cancel()),
  };
}

export type SwitchRequests = ReturnType<typeof createSwitchRequests>;
