import { logApp } from '@/utils/logger';

/**
 * The state of a screen, or of a controller that outlives its screens. Readers get whole snapshots that never
 * change; watchers react to a change once the running handler has returned, in the order in which they were registered.
 */
export interface Store<State extends object> {
  get(): Readonly<State>;
  /** Lays the changed members over the state. A change that changes nothing tells nobody. */
  set(change: Partial<State>): void;
  subscribe(listener: () => void): () => void;
  watch<T>(select: (state: Readonly<State>) => T, effect: (value: T, previous: T) => void): () => void;
}

interface Watcher {
  run(): void;
}

/** More passes than this mean that two watchers answer each other without end. */
const MAX_PASSES = 100;

export function createStore<State extends object>(initial: State): Store<State> {
  let state: Readonly<State> = initial;
  let scheduled = false;
  const listeners = new Set<() => void>();
  const watchers = new Set<Watcher>();

  function react() {
    scheduled = false;
    for (let pass = 0; pass < MAX_PASSES; pass++) {
      const before = state;
      watchers.forEach((watcher) => watcher.run());
      if (state === before) return;
    }
    throw new Error("a screen's reactions do not come to rest");
  }

  return {
    get: () => state,
    set(change) {
      const changed = (Object.keys(change) as (keyof State)[]).some((key) => !Object.is(change[key], state[key]));
      if (!changed) return;
      state = { ...state, ...change };
      listeners.forEach((listener) => listener());
      if (scheduled) return;
      scheduled = true;
      queueMicrotask(react);
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    watch(select, effect) {
      let seen = select(state);
      const watcher = {
        run() {
          const value = select(state);
          if (Object.is(value, seen)) return;
          const previous = seen;
          seen = value;
          try {
            effect(value, previous);
          } catch (error) {
            // The other reactions still count: one of them may have to close the tunnel.
            logApp('error', '[Screen] reaction failed', error);
          }
        },
      };
      watchers.add(watcher);
      return () => void watchers.delete(watcher);
    },
  };
}

/** Keeps work going while there is a value, anew for each one. */
export function during<State extends object, T>(
  store: Store<State>,
  select: (state: Readonly<State>) => T | null,
  begin: (value: T) => () => void,
): () => void {
  let end: (() => void) | null = null;
  function follow(value: T | null): void {
    end?.();
    end = value === null ? null : begin(value);
  }
  const stop = store.watch(select, follow);
  // React may stop and start a screen that keeps its state.
  follow(select(store.get()));
  return () => {
    stop();
    end?.();
  };
}
