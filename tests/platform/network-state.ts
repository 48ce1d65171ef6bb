import type { NetworkReading, NetworkState } from '@/platform/network-state';
import { setOutsideTimeout } from './timers';

/** So long after the end of our tunnel the phone says that there is no network. */
const BETWEEN_MS = 250;

const NO_NETWORK: NetworkReading = { type: 'none', isConnected: false, isInternetReachable: false, details: null };

const listeners = new Set<(reading: NetworkReading) => void>();
/** The network below our tunnel. */
let below: NetworkReading = { type: 'wifi', isConnected: true, isInternetReachable: true, details: {} };
let hasTunnel = false;
let between: ReturnType<typeof setOutsideTimeout> | null = null;

/** A phone knows a VPN by the network below it, and by its own name only when there is none. */
function told(): NetworkReading {
  if (below.isConnected !== false && between === null) return below;
  return hasTunnel ? { ...NO_NETWORK, type: 'vpn' } : NO_NETWORK;
}

const tell = (): void => listeners.forEach((listener) => listener(told()));

/** Whatever tunnel is up, the phone stands on this network from now on. */
export function changeNetwork(change: Partial<NetworkReading>): void {
  below = { ...below, ...change };
  tell();
}

/** The network below our tunnel. */
export const currentNetwork = (): NetworkReading => below;

/** The played engine has put up our tunnel, or taken it down. */
export function noteTunnel(isUp: boolean): void {
  if (isUp === hasTunnel) return;
  const before = told().type;
  hasTunnel = isUp;
  if (between !== null) clearTimeout(between);
  between = isUp ? null : setOutsideTimeout(endBetween, BETWEEN_MS);
  if (told().type !== before) tell();
}

function endBetween(): void {
  between = null;
  if (told().type !== NO_NETWORK.type) tell();
}

export const networkState: NetworkState = {
  fetch: async () => told(),
  addEventListener: (listener) => {
    listeners.add(listener);
    // As on a phone, a new listener soon hears the present state.
    void Promise.resolve().then(() => listeners.has(listener) && listener(told()));
    return () => void listeners.delete(listener);
  },
};
