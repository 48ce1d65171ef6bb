/** Attempts of one episode; the first few reload the kept profile, the others build a new one. */
export const MAX_ATTEMPTS = 5;
export const QUICK_RECONNECT_THRESHOLD = 3;

/** The longest stay in "reconnecting" while timers run. */
export const RECONNECTING_WATCHDOG_MS = 180_000;
