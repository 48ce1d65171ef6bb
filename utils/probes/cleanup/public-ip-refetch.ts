/*
 * Checks every 5 s after a start whether a failed lookup of the public address should be repeated.
 * The returned methods share one timer, the start time, the failure time and the pending reason. A
 * request needs a noted failure and no pending reason, so settle() must collect one reason before
 * a check can ask again.
 */
import type { Timer } from '@/utils/common/clock';

export const VPN609_PUBLICIP_REFETCH_MARKER = '[VPN609] publicip_refetch';

const CHECK_EVERY_MS = 5_000;
const FALLBACK_AFTER_MS = 60_000;
const LONGEST_WATCH_MS = 600_000;

type PublicIpRefetchReason = 'post_rebuild' | 'main_pool_evidence' | 'fallback_timer';

interface RefetchWatchOptions {
  now(): number;
  setTimer(work: () => void, delayMs: number): Timer;
  clearTimer(timer: Timer): void;
  lastMainPoolAvailableAtMs(): number;
  isStillMissing(): boolean;
  onRefetch(reason: PublicIpRefetchReason, times: { since_connect_ms: number; since_failed_ms: number }): void;
}

/**
 * A throwing callback must not break the chain of timers, since check() arms the next one only at
 * its end.
 */
function orElse<T>(read: () => T, fallback: T): T {
  try {
    return read();
  } catch {
    return fallback;
  }
}

/** Asks for the public address again once the tunnel shows that it works after all. */
export function createPublicIpRefetchWatch(options: RefetchWatchOptions) {
  const { now, setTimer, clearTimer, onRefetch } = options;
  let timer: Timer | null = null;
  let startedAt = 0;
  let failedAt: number | null = null;
  let pending: PublicIpRefetchReason | null = null;

  function cancel(): void {
    if (timer !== null) clearTimer(timer);
    timer = null;
    failedAt = null;
    pending = null;
  }

  function ask(reason: PublicIpRefetchReason, nowMs: number): void {
    const since_failed_ms = failedAt === null ? -1 : nowMs - failedAt;
    pending = reason;
    // Even after settle(), a check asks again only once a new failure has been noted.
    failedAt = null;
    onRefetch(reason, { since_connect_ms: nowMs - startedAt, since_failed_ms });
  }

  function check(): void {
    timer = null;
    const nowMs = now();
    if (failedAt !== null && pending === null && orElse(options.isStillMissing, false)) {
      // Evidence that the tunnel works ends the watch: there is nothing better to wait for.
      if (orElse(options.lastMainPoolAvailableAtMs, 0) > failedAt) return ask('main_pool_evidence', nowMs);
      // Age counts from the start, not from the failure: one noted at 58 s can be followed by a
      // request at 60 s.
      if (nowMs - startedAt >= FALLBACK_AFTER_MS) ask('fallback_timer', nowMs);
    }
    if (nowMs - startedAt < LONGEST_WATCH_MS) arm();
  }

  function arm(): void {
    timer ??= setTimer(check, CHECK_EVERY_MS);
  }

  return {
    start(nowMs: number, failedAtMs: number | null, postRebuild: boolean): void {
      cancel();
      startedAt = nowMs;
      failedAt = failedAtMs;
      // Armed before asking, because noteFailed() ignores a failure while no timer is set, even
      // one reported from inside onRefetch.
      arm();
      if (postRebuild) ask('post_rebuild', nowMs);
    },
    noteFailed(atMs: number): void {
      if (timer !== null) failedAt = atMs;
    },
    /** The reason last asked for, once. */
    settle(): PublicIpRefetchReason | null {
      const settled = pending;
      pending = null;
      return settled;
    },
    cancel,
    isArmed: (): boolean => timer !== null,
  };
}
