let count = 0;
let latest: string | null = null;

/** Gives a start attempt its id and keeps it as the latest. */
export function beginStartFailureAttempt(now = Date.now()): string {
  count += 1;
  latest = `${Math.floor(now).toString(36)}-${count.toString(36)}`;
  return latest;
}

export function getLatestStartAttemptId(): string | null {
  return latest;
}
