/*
 * Keeps the listeners of each event name in one map that lives in the closure, and calls them
 * synchronously on emit, in the order they were added.
 */
import type { NativeEventName, NativeEvents } from '../native-types';

export interface BoxEvents extends NativeEvents {
  emit(event: NativeEventName, payload: object): void;
}

export function createEvents(): BoxEvents {
  const heard = new Map<NativeEventName, Set<(payload: unknown) => void>>();
  return {
    addListener: (event, listener) => {
      const listeners = heard.get(event) ?? new Set();
      // A Set holds a function once, so a listener added twice is called once and either handle
      // removes it.
      heard.set(event, listeners.add(listener));
      return { remove: () => void listeners.delete(listener) };
    },
    emit: (event, payload) => heard.get(event)?.forEach((listener) => listener(payload)),
  };
}
