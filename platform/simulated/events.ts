import type { NativeEvents } from '../native-types';

export type EventName = Parameters<NativeEvents['addListener']>[0];

export interface BoxEvents extends NativeEvents {
  emit(event: EventName, payload: object): void;
}

export function createEvents(): BoxEvents {
  const heard = new Map<EventName, Set<(payload: unknown) => void>>();
  return {
    addListener: (event, listener) => {
      const listeners = heard.get(event) ?? new Set();
      heard.set(event, listeners.add(listener));
      return { remove: () => void listeners.delete(listener) };
    },
    emit: (event, payload) => heard.get(event)?.forEach((listener) => listener(payload)),
  };
}
