import { createAlarm } from './alarm';
import type { FailureStreak } from './backoff';
import type { Context, Hindrance } from './context';
import type { MemberRtCause, MemberRtFields } from './types';

/** A fetch waits for 1 to 10 s, so that the members of one node do not all ask at once. */
export const MEMBER_RT_DELAY_MIN_S = 1;
export const MEMBER_RT_DELAY_SPAN_S = 9;
export const MEMBER_RT_LATE_SLACK_MS = 2_000;
/** A fetch that is later than this runs only if the denials still go on. */
export const MEMBER_RT_STALE_MS = 600_000;
export const MEMBER_RT_STALE_FRESH_MS = 10_000;
export const MEMBER_RT_BUSY_POLL_MS = 1_000;

interface Plan {
  generation: number;
  /** It runs only if the denials still go on, however punctual it is. */
  needFresh: boolean;
}

type Slot =
  | { is: 'timer'; plan: Plan; due: number }
  /** Until the owner is no longer busy. */
  | { is: 'deferred'; plan: Plan }
  /** The owner has been asked, and only its answer or an event frees the slot. */
  | { is: 'fetch'; late: number | undefined };

export interface AnsweredFetch {
  id: number;
  cause: MemberRtCause;
  late: number | undefined;
}

/** The one fetch that is planned, put off or under way. */
export function createFetchSlot(context: Context, streak: FailureStreak) {
  const { clock, connection, markers, act } = context;
  /** Starts the fetch, or asks again whether the owner is busy. */
  const alarm = createAlarm(clock);
  let slot: Slot | null = null;
  let fetchId = 0;
  let cause: MemberRtCause = 'a';
  let lastDeniedLineAt = -Infinity;

  const newPlan = (needFresh = false): Plan => ({ generation: connection.generation, needFresh });
  const fetchDelayMs = () => Math.round((MEMBER_RT_DELAY_MIN_S + MEMBER_RT_DELAY_SPAN_S * context.random()) * 1000);

  function schedule(due: number, plan: Plan): void {
    slot = { is: 'timer', plan, due };
    alarm.set(due, () => fire(false));
    act({ action: 'schedule-fetch', due });
  }

  function defer(plan: Plan): void {
    slot = { is: 'deferred', plan };
    alarm.set(clock.now() + MEMBER_RT_BUSY_POLL_MS, busyChanged);
  }

  function busyChanged(): void {
    if (slot?.is !== 'deferred') return;
    if (!context.isBusy()) schedule(clock.now() + fetchDelayMs(), slot.plan);
    else if (alarm.due() === Infinity) defer(slot.plan);
  }

  /** The fetch does not happen now; only a busy owner gets it again. */
  function callOff(reason: Hindrance | 'stale', fields: MemberRtFields, plan = newPlan()): void {
    markers.send('suppressed', { cause, reason, ...fields });
    act({ action: 'cancel' });
    if (reason === 'busy') defer(plan);
    else context.setAwaitingFirst(false);
  }

  function isStale({ needFresh }: Plan, lateMs: number): boolean {
    return (needFresh || lateMs > MEMBER_RT_STALE_MS) && clock.now() - lastDeniedLineAt > MEMBER_RT_STALE_FRESH_MS;
  }

  function fire(isCatchUp: boolean): void {
    if (slot?.is !== 'timer') return;
    const { plan, due } = slot;
    alarm.clear();
    slot = null;
    const lateMs = clock.now() - due;
    const late = lateMs >= MEMBER_RT_LATE_SLACK_MS ? lateMs : undefined;
    const reason = context.hindrance(plan.generation) ?? (isStale(plan, lateMs) ? 'stale' : null);
    if (reason === 'stale') streak.end();
    if (reason) return callOff(reason, { late }, plan);

    fetchId += 1;
    slot = { is: 'fetch', late };
    act({ action: 'fetch', id: fetchId, cause, ...(late && { late }), ...(late && isCatchUp && { fgCatchUp: true }) });
  }

  return {
    busyChanged,
    callOff,
    state: (): Slot['is'] | null => slot?.is ?? null,
    fetchId: (): number => fetchId,
    due: (): number => (slot?.is === 'timer' ? slot.due : Infinity),
    catchUp: (): void => fire(true),

    /** In the background timers stand still, while the engine's lines still come. */
    fireIfDue(): void {
      if (slot?.is === 'timer' && slot.due <= clock.now()) fire(false);
    },

    dispose: alarm.dispose,

    noteDeniedLine(writtenAt: number): void {
      lastDeniedLineAt = writtenAt;
    },

    request(nextCause: MemberRtCause): void {
      cause = nextCause;
      schedule(clock.now() + fetchDelayMs(), newPlan());
    },

    retryIn: (delayMs: number): void => schedule(clock.now() + delayMs, newPlan()),

    retryAfterThrottle(until: number): void {
      const needFresh = until - clock.now() > MEMBER_RT_STALE_MS;
      if (needFresh) streak.end();
      schedule(Math.max(until, clock.now()) + fetchDelayMs(), newPlan(needFresh));
    },

    /** Frees the slot of a fetch that was planned for an earlier tunnel. */
    dropOldPlan(lat: number, reason: Hindrance = 'teardown'): void {
      if (!slot || slot.is === 'fetch' || slot.plan.generation === connection.generation) return;
      alarm.clear();
      slot = null;
      markers.send('suppressed', { cause, reason }, lat);
      act({ action: 'cancel' });
    },

    /** Its answer will be ignored. */
    dropFetchInFlight(): void {
      if (slot?.is === 'fetch') slot = null;
    },

    /** Frees the slot for an answer; null when nobody waits for that one. */
    takeAnswer(id = fetchId): AnsweredFetch | null {
      if (slot?.is !== 'fetch' || id !== fetchId) return null;
      const { late } = slot;
      slot = null;
      return { id, cause, late };
    },
  };
}

export type FetchSlot = ReturnType<typeof createFetchSlot>;
