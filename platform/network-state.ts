import NetInfo, { type NetInfoState } from '@react-native-community/netinfo';

export interface NetworkReading {
  /** "wifi", "cellular", "ethernet", "vpn", "none", "unknown" and others. */
  type: string;
  isConnected: boolean | null;
  isInternetReachable: boolean | null;
  details: { isWifiEnabled?: boolean; cellularGeneration?: string | null } | null;
}

export interface NetworkState {
  fetch(): Promise<NetworkReading>;
  addEventListener(listener: (reading: NetworkReading) => void): () => void;
}

function toReading(state: NetInfoState): NetworkReading {
  const { type, isConnected, isInternetReachable, isWifiEnabled } = state;
  const cellularGeneration = state.type === 'cellular' ? state.details.cellularGeneration : undefined;
  const details = {
    ...(isWifiEnabled !== undefined && { isWifiEnabled }),
    ...(cellularGeneration !== undefined && { cellularGeneration }),
  };
  return { type, isConnected, isInternetReachable, details: state.details && details };
}

export const networkState: NetworkState = {
  fetch: async () => toReading(await NetInfo.fetch()),
  addEventListener: (listener) => NetInfo.addEventListener((state) => listener(toReading(state))),
};
