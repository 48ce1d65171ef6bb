export interface EngineClock {
  /** Milliseconds since the epoch. */
  now(): number;
  setTimer(work: () => void, delayMs: number): Timer;
  clearTimer(timer: Timer): void;
}

export type Timer = ReturnType<typeof setTimeout>;

/** What the simulated native part stands on. Tests bring their own. */
export interface EngineHost {
  clock: EngineClock;
  /** A number from 0 up to 1. */
  random(): number;
  randomUuid(): string;
  /** Outlives a reload of the page. */
  session: KeptTexts;
  /** Outlives the session. */
  device: KeptTexts;
  isForeground(): boolean;
  /** Returns what ends the task. */
  startHeadlessTask(name: string, data: unknown): () => void;
  /** Whether the service still honours a ticket; null when it does not say. */
  isAdmitted(ticketId: string): Promise<boolean | null>;
  /** Adds a line to the log file that the engine itself writes. */
  writeOwnLog(line: string): void;
}

export interface KeptTexts {
  getItem(key: string): string | null;
  setItem(key: string, value: string): void;
}

export function wait(clock: EngineClock, delayMs: number): Promise<void> {
  return new Promise((resolve) => void clock.setTimer(resolve, delayMs));
}
