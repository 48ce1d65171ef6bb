import type { NetworkReading } from '../network-state';

/** A network that a test put in place of the browser's own; null while the browser's own counts. */
let chosen: Partial<NetworkReading> | null = null;
const listeners = new Set<() => void>();

export const chosenNetwork = (): Partial<NetworkReading> | null => chosen;

export function chooseNetwork(reading: Partial<NetworkReading> | null): void {
  chosen = reading;
  listeners.forEach((listener) => listener());
}

export function onNetworkChosen(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
