import { asFiniteNumber } from '@/utils/common/check';
import { systemClock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import type { RotationPolicy } from '@/utils/nodes/rows';

const LEAST_MINUTES = 15;
const USUAL_MAX_MINUTES = 30;
/** A longer delay would make a timer fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

export function normalizeRotationPolicy(policy: RotationPolicy | null): RotationPolicy | null {
  if (!policy?.enabled) return null;
  const minMinutes = Math.max(LEAST_MINUTES, Math.round(asFiniteNumber(policy.minMinutes) ?? LEAST_MINUTES));
  const maxMinutes = Math.max(minMinutes, Math.round(asFiniteNumber(policy.maxMinutes) ?? USUAL_MAX_MINUTES));
  return { enabled: true, minMinutes, maxMinutes };
}

/** A node may ask that a working tunnel is built anew from time to time. */
export function createRotation(asked: RotationPolicy | null, onDue: () => void) {
  const policy = normalizeRotationPolicy(asked);
  const timer = createTimerSlot(systemClock);
  return {
    clear: timer.clear,

    /** Every call draws a new delay. */
    schedule(): void {
      if (!policy) return;
      const { minMinutes, maxMinutes } = policy;
      const minutes = minMinutes + Math.random() * (maxMinutes - minMinutes);
      const delayMs = Math.min(Math.round(minutes * 60_000), LONGEST_TIMER_MS);
      logApp('info', '[ReconnectManager] 已排程連線輪替', { delayMs, minMinutes, maxMinutes });
      timer.set(delayMs, onDue);
    },
  };
}
