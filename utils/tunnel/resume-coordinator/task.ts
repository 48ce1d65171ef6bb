export interface ResumeTask<T> {
  readonly promise: Promise<T | undefined>;
  /** Whichever of the two comes first decides; the other then does nothing. */
  start(): void;
  cancel(): void;
}

export function createTask<T>(run: () => T | Promise<T>, onCancel?: () => T): ResumeTask<T> {
  let decide: (work: () => T | undefined | Promise<T>) => void = () => undefined;
  const decided = new Promise<() => T | undefined | Promise<T>>((resolve) => (decide = resolve));
  return {
    promise: decided.then((work) => work()),
    start: () => decide(run),
    cancel: () => decide(() => onCancel?.()),
  };
}
