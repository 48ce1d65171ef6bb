/** A code is mailed at most once in this time. */
export const RESEND_COOLDOWN_MS = 60_000;

/** When each flow last asked for a code. It outlives the screens, so that leaving one does not shorten the wait. */
const lastSent = new Map<string, number>();

export function resendRemainingMs(sentAt: number | undefined, now: number, cooldownMs = RESEND_COOLDOWN_MS): number {
  // A clock that was set back would lengthen the wait.
  if (sentAt === undefined || now < sentAt) return 0;
  return Math.max(0, cooldownMs - (now - sentAt));
}

export function markResendSent(key: string, at = Date.now()): void {
  lastSent.set(key, at);
}

export function resendRemainingMsFor(key: string, now = Date.now(), cooldownMs?: number): number {
  return resendRemainingMs(lastSent.get(key), now, cooldownMs);
}

export function canResend(key: string, now?: number, cooldownMs?: number): boolean {
  return resendRemainingMsFor(key, now, cooldownMs) <= 0;
}

/** Forgets one flow, or all of them. */
export function resetResendCooldown(key?: string): void {
  if (key === undefined) lastSent.clear();
  else lastSent.delete(key);
}
