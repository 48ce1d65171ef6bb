/**
 * Keeps one app state and calls the listeners at each change, after storing it, so that they
 * already read the new state.
 */
const listeners = new Set<(state: string) => void>();
let current = 'active';

export function changeAppState(state: string): void {
  current = state;
  listeners.forEach((listener) => listener(state));
}

export const currentAppState = (): string => current;

export function onAppStateChange(listener: (state: string) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
