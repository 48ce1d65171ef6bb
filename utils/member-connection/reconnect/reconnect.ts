import { systemClock, type Clock } from '@/utils/common/clock';
import { getLastTerminalCloseSeq } from '@/utils/tunnel/tunnel-op';
import { watchNetworkChange } from './network-change';
import { runRounds, type MemberReconnectRequest, type MemberReconnectResult } from './rounds';

/** Brings a member's tunnel over to a new network. One reconnect counts at a time: the newest. */
function createMemberReconnect(clock: Clock = systemClock) {
  let generation = 0;
  let stopWatching: (() => void) | null = null;
  let endWait: (() => void) | null = null;

  function supersede(): void {
    generation += 1;
    endWait?.();
  }

  /** Ends early for a reconnect that no longer counts, so that a stop leaves no timer. */
  function wait(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const timer = clock.setTimer(end, ms);
      function end(): void {
        clock.clearTimer(timer);
        endWait = null;
        resolve();
      }
      endWait = end;
    });
  }

  /** Also cancels a running reconnect. A call to the service or the engine that is under way ends first. */
  function disarmMemberReconnect(): void {
    supersede();
    stopWatching?.();
    stopWatching = null;
  }

  return {
    disarmMemberReconnect,

    armMemberReconnect(handler: () => void): void {
      disarmMemberReconnect();
      stopWatching = watchNetworkChange(() => {
        supersede();
        handler();
      }, clock);
    },

    /**
     * For the handler to call. "cancelled", whatever became of its rounds, once it is superseded or disarmed,
     * a terminal close has come, or the caller's own test says no.
     */
    reconnectMember(request: MemberReconnectRequest, callerWants = () => true): Promise<MemberReconnectResult> {
      const own = generation;
      // A sign-out closes the tunnel without disarming.
      const closeSeq = getLastTerminalCloseSeq();
      let isWanted = true;
      function stillWanted(): boolean {
        if (generation !== own || closeSeq !== getLastTerminalCloseSeq() || !callerWants()) isWanted = false;
        return isWanted;
      }
      return runRounds(request, { isWanted: stillWanted, wait });
    },
  };
}

export const { armMemberReconnect, disarmMemberReconnect, reconnectMember } = createMemberReconnect();
