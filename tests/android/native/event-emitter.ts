/**
 * Keeps a set of listeners for each event name and calls them in the order in which they were
 * added; the same function added twice is called once.
 */
type Listener = (...given: unknown[]) => void;

/** What Expo's native modules and objects descend from. */
export class EventEmitter {
  readonly #listeners = new Map<string, Set<Listener>>();

  addListener(event: string, listener: Listener) {
    this.#listeners.set(event, (this.#listeners.get(event) ?? new Set<Listener>()).add(listener));
    return { remove: () => this.removeListener(event, listener) };
  }

  removeListener(event: string, listener: Listener): void {
    this.#listeners.get(event)?.delete(listener);
  }

  removeAllListeners(event: string): void {
    this.#listeners.delete(event);
  }

  emit(event: string, ...given: unknown[]): void {
    // Over a copy, so that listeners may come and go during the round.
    for (const listener of [...(this.#listeners.get(event) ?? [])]) listener(...given);
  }
}
