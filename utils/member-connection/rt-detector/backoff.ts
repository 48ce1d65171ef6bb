import { asFiniteNumber } from '@/utils/common/check';
import type { Context } from './context';

export const MEMBER_RT_BUSY_STOP_S = 600;
export const MEMBER_RT_BUSY_BASE_S = 15;
export const MEMBER_RT_BUSY_CAP_S = 120;
export const MEMBER_RT_RETRY_AFTER_MIN_S = 1;
export const MEMBER_RT_RETRY_AFTER_MAX_S = 120;
/** The last step repeats. */
export const MEMBER_RT_CLUE_BACKOFF_S = [60, 120, 300] as const;

/** The fetches for a denial that have failed in a row, for reasons that may pass. */
export function createFailureStreak({ clock, random }: Context) {
  let since: number | null = null;
  let step = 0;
  let tries = 0;

  return {
    tries: (): number => tries,

    /** Returns how long the streak has lasted, in seconds. */
    noteFailure(): number {
      since ??= clock.now();
      tries += 1;
      return (clock.now() - since) / 1000;
    },

    /** A wait that the service names takes no step. Ours are spread, since a whole node's members fail together. */
    takeDelaySeconds(retryAfter?: number): number {
      const asked = asFiniteNumber(retryAfter);
      if (asked !== null) return Math.min(MEMBER_RT_RETRY_AFTER_MAX_S, Math.max(MEMBER_RT_RETRY_AFTER_MIN_S, asked));
      const base = Math.min(MEMBER_RT_BUSY_CAP_S, MEMBER_RT_BUSY_BASE_S * 2 ** step);
      step += 1;
      return Math.min(MEMBER_RT_BUSY_CAP_S, Math.round(base * (0.5 + random())));
    },

    end(): void {
      since = null;
      step = 0;
      tries = 0;
    },
  };
}

/** Holds the next clue back after a fetch that changed nothing. */
export function createClueBackoff({ clock }: Context) {
  let step = 0;
  let until = -Infinity;

  return {
    isHolding: (): boolean => clock.now() < until,

    /** Returns the step taken, in seconds. */
    advance(): number {
      const seconds = MEMBER_RT_CLUE_BACKOFF_S[step] ?? Math.max(...MEMBER_RT_CLUE_BACKOFF_S);
      step += 1;
      until = clock.now() + seconds * 1000;
      return seconds;
    },

    reset(): void {
      step = 0;
      until = -Infinity;
    },
  };
}

export type FailureStreak = ReturnType<typeof createFailureStreak>;
export type ClueBackoff = ReturnType<typeof createClueBackoff>;
