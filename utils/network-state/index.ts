import { createNetworkBridge, type NetworkState } from './bridge';

export { NO_NETWORK, type NetworkReading, type NetworkState } from './bridge';

export const {
  getNetInfoModule,
  getPlainNetwork,
  getCachedNetworkType,
  isCellularNetwork,
  isWifiNetwork,
} = createNetworkBridge(
  // Loading the library throws in a build without its native part, so it waits for the first use.
  // eslint-disable-next-line @typescript-eslint/no-require-imports
  () => (require('@/platform/network-state') as { networkState: NetworkState }).networkState,
);
