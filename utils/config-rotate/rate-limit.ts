export const ROTATE_RATE_LIMIT_MS = 30_000;

/** Shared by every row of the process; 0 before the first attempt. */
let lastAttemptAt = 0;

export function rotateCooldownRemainingMs(now = Date.now()): number {
  return lastAttemptAt === 0 ? 0 : Math.max(0, ROTATE_RATE_LIMIT_MS - (now - lastAttemptAt));
}

export function markRotateAttempted(now = Date.now()): void {
  lastAttemptAt = now;
}
