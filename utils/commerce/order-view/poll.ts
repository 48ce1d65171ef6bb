import { systemClock } from '@/utils/common/clock';

export const ORDER_POLL_INITIAL_MS = 5_000;
export const ORDER_POLL_MAX_INTERVAL_MS = 30_000;
export const ORDER_POLL_WINDOW_MS = 120_000;
export const ORDER_POLL_MAX_RETRY_AFTER_SEC = 30;
/** After this long a paid order that is not applied yet counts as slow. */
export const ORDER_SLOW_NOTICE_MS = 120_000;

const JITTER = 0.2;
const PASSING_FAILURES = ['NETWORK_ERROR', 'TIMEOUT', 'UNKNOWN'];

/** The pause after the poll with this number, counted from 0. */
export function pollDelayMs(step: number, random = Math.random): number {
  const base = Math.min(ORDER_POLL_INITIAL_MS * 2 ** step, ORDER_POLL_MAX_INTERVAL_MS);
  return Math.round(base * (1 + JITTER * random()));
}

/** Null once the window that began at `startedAtMs` is over. */
export function nextPollDelay(
  step: number,
  startedAtMs: number,
  now = systemClock.now(),
  random = Math.random,
): number | null {
  return now - startedAtMs >= ORDER_POLL_WINDOW_MS ? null : pollDelayMs(step, random);
}

/** As `nextPollDelay`, but no shorter than the pause that the service asked for. */
export function retryPollDelay(
  step: number,
  startedAtMs: number,
  retryAfterSec: number | null = null,
  now = systemClock.now(),
  random = Math.random,
): number | null {
  const delay = nextPollDelay(step, startedAtMs, now, random);
  return delay === null ? null : Math.max(delay, (retryAfterSec ?? 0) * 1000);
}

export function retryableQueryError(code: string, retryAfterSec: number | null = null): boolean {
  if (code === 'HTTP_429') return (retryAfterSec ?? 0) <= ORDER_POLL_MAX_RETRY_AFTER_SEC;
  return PASSING_FAILURES.includes(code) || code.startsWith('HTTP_5');
}
