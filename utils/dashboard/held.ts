import { currentAppState } from '@/platform/app-state';
import type { Clock } from '@/utils/common/clock';

/** "fail_open" takes down a dead tunnel, and leaves it to the app to bring the connection back. */
export type StopCause = 'user' | 'fail_open';

/** Facts that many stories read. A change of theirs tells nobody. */
export function createHeld(clock: Clock) {
  return {
    /** The sign-in lasts. Late results of one that has ended are dropped. */
    isLive: false,
    /** A screen draws the dashboard. */
    hasScreen: false,
    /** Of the screen that was opened last. */
    mountSeq: 0,
    mountedAtMs: clock.now(),
    isFocused: false,
    appStateNow: currentAppState(),

    /** Of the profile that the engine was given last, which the system may start again by itself. */
    loadedNodeId: null as number | null,
    /** Moves with every stop. */
    sessionGeneration: 0,
    lastStopCause: 'user' as StopCause,
    /** Counts the connections, so that a reading can be told from one of an earlier connection. */
    connectEpoch: 0,
    /** The allowance is used up, and the close for it has not been confirmed: the tunnel still shows as up. */
    quotaStopPending: false,
  };
}

export type DashboardHeld = ReturnType<typeof createHeld>;
