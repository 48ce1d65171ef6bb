import { retryableQueryError, retryPollDelay } from '@/utils/commerce/order-view';
import type { OrderQueryResult } from '@/utils/commerce/purchase';
import type { Clock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';

/** Why no poll follows: the time is up, or the query failed in a way that asking again will not mend. */
type PollStop = 'window' | 'error';

/** The two minutes in which a screen asks about an open order by itself, and their one timer. */
export function createPollWindow(clock: Clock) {
  const timer = createTimerSlot(clock);
  let attempt = 0;
  let startedAt = 0;

  return {
    cancel: timer.clear,

    restart(): void {
      attempt = 0;
      startedAt = clock.now();
    },

    /** Sets the timer for the poll that follows this answer. Null when it is set. */
    schedule(answer: OrderQueryResult, poll: () => void): PollStop | null {
      if (!answer.ok && !retryableQueryError(answer.code, answer.retryAfterSec)) return 'error';
      const now = clock.now();
      // After the phone's clock was set back, the window would stay open until the clock has caught up.
      startedAt = Math.min(startedAt, now);
      const delayMs = retryPollDelay(attempt++, startedAt, answer.ok ? null : answer.retryAfterSec, now);
      if (delayMs === null) return 'window';
      timer.set(delayMs, poll);
      return null;
    },
  };
}
