export const RENEW_WAKE_DUE_SLACK_MS = 5_000;

interface RenewWakeDecision {
  action: 'skip' | 'fire' | 'rearm';
  delayMs: number;
}

/** What the owner of a renew wake does once the phone has woken the app. */
export function decideRenewWake(
  dueAtMs: number | null | undefined,
  nowMs: number,
  connected: boolean,
): RenewWakeDecision {
  if (dueAtMs == null || !connected) return { action: 'skip', delayMs: 0 };
  const delayMs = dueAtMs - nowMs;
  return delayMs <= RENEW_WAKE_DUE_SLACK_MS ? { action: 'fire', delayMs: 0 } : { action: 'rearm', delayMs };
}
