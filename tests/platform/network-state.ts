import type { NetworkReading, NetworkState } from '@/platform/network-state';

const listeners = new Set<(reading: NetworkReading) => void>();
let current: NetworkReading = { type: 'wifi', isConnected: true, isInternetReachable: true, details: {} };

export function changeNetwork(change: Partial<NetworkReading>): void {
  current = { ...current, ...change };
  listeners.forEach((listener) => listener(current));
}

export const currentNetwork = (): NetworkReading => current;

export const networkState: NetworkState = {
  fetch: async () => current,
  addEventListener: (listener) => {
    listeners.add(listener);
    // As on a phone, a new listener soon hears the present state.
    void Promise.resolve().then(() => listeners.has(listener) && listener(current));
    return () => void listeners.delete(listener);
  },
};
