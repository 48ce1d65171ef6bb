import { currentAppState } from '@/platform/app-state';
import type { Clock, Timer } from '@/utils/common/clock';
import type { Availability } from '@/utils/plans/quota';
import type { DashboardVisibleLabel } from './visible-label';
import { NO_TRAFFIC } from './state';

export interface LabelTransition {
  label: DashboardVisibleLabel;
  at_ms_since_mount: number;
  cause: string;
}

/** A connect that the app starts by itself, to bring back a lost connection. */
export interface AutoRecoverRound {
  nodeId: number | null;
}

/** Values that only the handlers use: a change of theirs tells nobody. */
export function createHeld(clock: Clock) {
  return {
    /** Late results of a screen that is gone are dropped. */
    isMounted: false,
    mountSeq: 0,
    mountedAtMs: clock.now(),
    isFocused: false,
    appStateNow: currentAppState(),
    isPushLocked: false,

    /** Moves with every stop by the member. */
    sessionGeneration: 0,
    /** A rebuild of the running tunnel holds it. */
    switchLatch: false,
    /** The tunnel of this failure has been closed. */
    failOpenDone: false,
    autoRecoverPending: null as AutoRecoverRound | null,
    memberConnectIntent: 'quick' as 'quick' | 'manual',
    userPickedRegion: false,
    smartPick: null as Promise<number | null> | null,
    poolSampleTimer: null as Timer | null,
    concurrentLimitToastShown: false,

    /** The handlers of a tunnel that was up before this screen are in place. */
    memberAdopted: false,
    orphanReapDone: false,
    softValidationFailures: 0,
    /** A sync stood back from a rebuild and is owed. */
    syncRerunWanted: false,
    lastSyncOutcome: 'pending' as 'pending' | 'connected' | 'disconnected' | 'error' | 'timeout',

    lastTrafficTotals: NO_TRAFFIC,
    trafficZeroFilter: { sawNonzero: false, suppressedZeroCount: 0 },
    /** The next reading begins a new count. */
    trafficResetExpected: false,

    lastNodeListLoadAt: 0,
    /** The last load brought a list. */
    isNodeListLoaded: false,
    /** The refetch under way that the connect actions wait for; 0 without one. */
    catalogueRefetchToken: 0,
    catalogueRefetchSeq: 0,
    /** Loads in a row that found no service profile of the member. */
    pnfStreak: 0,
    pnfRetryTimer: null as Timer | null,
    /** The nodes go once the tunnel is down. */
    memberNodesClearDeferred: false,

    /** Counts the connections, so that a reading can be told from one of an earlier connection. */
    connectEpoch: 0,
    freeTrafficTrigger: 'refresh' as 'refresh' | 'foreground' | 'tab_home',
    lastAvailableBytes: null as string | null,
    lastQuotaViewLog: null as string | null,
    quotaRecheckInFlight: false,
    entitlementGainState: null as Availability,

    labelTransitions: [] as readonly LabelTransition[],
    lastVisibleLabel: null as DashboardVisibleLabel | null,
  };
}

export type DashboardHeld = ReturnType<typeof createHeld>;
