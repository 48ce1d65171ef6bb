import NetInfo, { type NetInfoState } from '@react-native-community/netinfo';
import { Platform } from 'react-native';

export interface NetworkReading {
  /** "wifi", "cellular", "ethernet", "vpn", "none", "unknown" and others. */
  type: string;
  /** Null when nobody can tell. */
  isConnected: boolean | null;
  isInternetReachable: boolean | null;
  details: { isWifiEnabled?: boolean; cellularGeneration?: string | null } | null;
}

export interface NetworkState {
  fetch(): Promise<NetworkReading>;
  addEventListener(listener: (reading: NetworkReading) => void): () => void;
}

/** From this version of Android on, a VPN has the kind of the network below it, and is "vpn" only when there is none. */
const VPN_NAMED_AFTER_NETWORK_SINCE = 29;

/** The library takes a VPN on no network for a connection, and a network that it has yet to look at for none. */
function isConnectedBy({ type, isConnected }: NetInfoState): boolean | null {
  if (type === 'unknown') return null;
  return isConnected && !(type === 'vpn' && Number(Platform.Version) >= VPN_NAMED_AFTER_NETWORK_SINCE);
}

function toReading(state: NetInfoState): NetworkReading {
  const { type, isInternetReachable, isWifiEnabled } = state;
  const cellularGeneration = state.type === 'cellular' ? state.details.cellularGeneration : undefined;
  const details = {
    ...(isWifiEnabled !== undefined && { isWifiEnabled }),
    ...(cellularGeneration !== undefined && { cellularGeneration }),
  };
  return { type, isConnected: isConnectedBy(state), isInternetReachable, details: state.details && details };
}

export const networkState: NetworkState = {
  fetch: async () => toReading(await NetInfo.fetch()),
  addEventListener: (listener) => NetInfo.addEventListener((state) => listener(toReading(state))),
};
