import type { NetworkReading, NetworkState } from '@/platform/network-state';

const listeners = new Set<(reading: NetworkReading) => void>();
let current: NetworkReading = { type: 'wifi', isConnected: true, isInternetReachable: true, details: {} };

export function changeNetwork(change: Partial<NetworkReading>): void {
  current = { ...current, ...change };
  listeners.forEach((listener) => listener(current));
}

export const networkState: NetworkState = {
  fetch: async () => current,
  addEventListener: (listener) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },
};
