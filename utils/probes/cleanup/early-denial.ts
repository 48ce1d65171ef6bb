export const VPN609_EARLY_DENIED_WINDOW_MS = 10_000;
export const VPN609_A3_MAX_CONSECUTIVE_SKIPS = 3;

/** Tells whether the service refused the member right after an open. */
export function createEarlyDeniedWindow(windowMs = VPN609_EARLY_DENIED_WINDOW_MS) {
  let token = 0;
  let startedAt = 0;
  let firstDeniedMs: number | null = null;
  return {
    begin(startMs: number): number {
      startedAt = startMs;
      firstDeniedMs = null;
      return ++token;
    },
    noteDenied(atMs: number): void {
      const afterStart = atMs - startedAt;
      if (afterStart >= 0 && afterStart <= windowMs) firstDeniedMs ??= afterStart;
    },
    /** A newer window makes every older token stale; those count as not denied. */
    verdict(of: number): { denied: boolean; firstDeniedMs: number } {
      const denial = of === token ? firstDeniedMs : null;
      return { denied: denial !== null, firstDeniedMs: denial ?? -1 };
    },
  };
}

/** Lets a denied node skip its diagnostic a few times in a row before one is forced. */
export function createA3SkipStreak(limit = VPN609_A3_MAX_CONSECUTIVE_SKIPS) {
  let streak = 0;
  let lastNodeId: number | null = null;
  return {
    decide(denied: boolean, nodeId: number): { action: 'run' | 'skip' | 'forced'; streak: number } {
      if (!denied || nodeId !== lastNodeId) streak = 0;
      lastNodeId = nodeId;
      if (!denied) return { action: 'run', streak };
      if (streak < limit) return { action: 'skip', streak: ++streak };
      const reached = streak;
      streak = 0;
      return { action: 'forced', streak: reached };
    },
  };
}
