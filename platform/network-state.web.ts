import type { NetworkReading, NetworkState } from './network-state';
import { chosenNetwork, onNetworkChosen } from './simulated/network';

export type { NetworkReading, NetworkState } from './network-state';

interface NetworkInformation extends EventTarget {
  /** Told by browsers on phones only. */
  type?: string;
}

const information = (navigator as { connection?: NetworkInformation }).connection;

/** Whether the internet answers is left open: a browser tells only that some network is there. */
function read(): NetworkReading {
  const isConnected = navigator.onLine;
  const type = isConnected ? (information?.type ?? 'other') : 'none';
  return { type, isConnected, isInternetReachable: isConnected ? null : false, details: null, ...chosenNetwork() };
}

export const networkState: NetworkState = {
  fetch: async () => read(),
  addEventListener: (listener) => {
    const tell = () => listener(read());
    const forgetChoice = onNetworkChosen(tell);
    window.addEventListener('online', tell);
    window.addEventListener('offline', tell);
    information?.addEventListener('change', tell);
    // As on a phone, a new listener soon hears the present state.
    let heard = true;
    queueMicrotask(() => heard && tell());
    return () => {
      heard = false;
      forgetChoice();
      window.removeEventListener('online', tell);
      window.removeEventListener('offline', tell);
      information?.removeEventListener('change', tell);
    };
  },
};
