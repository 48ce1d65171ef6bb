/** What all areas of one running service share. */
export interface World {
  /** The service's clock, in milliseconds since the epoch. A test may move it forward. */
  now(): number;
  /** The service's own waits. They go on while the app's timers stand still. */
  setTimer(work: () => void, delayMs: number): ReturnType<typeof setTimeout>;
  /** Lines for whoever runs the service: e-mails that it would send, for one. */
  log(line: string): void;
}

export const SECOND = 1000;
export const MINUTE = 60 * SECOND;
export const HOUR = 60 * MINUTE;
export const DAY = 24 * HOUR;

export function isoTime(at: number): string {
  return new Date(at).toISOString();
}
