/** One line of the engine's log as its observers get it: without colours and wrapper. */
export interface EngineLine {
  text: string;
  /** The engine's own number: the lower, the graver. */
  level: number;
}

export type LineObserver = (line: EngineLine) => void;

/** Handed to the observers, so that they run without a device, as in the benchmark. */
export type FireMarker = (tag: string, fields: Record<string, unknown>) => void;
