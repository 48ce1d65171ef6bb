import type { NetworkReading, NetworkState } from '@/platform/network-state';
import { systemClock, type Clock } from '@/utils/common/clock';

const RETRY_BASE_MS = 200;
const MAX_EXPONENT = 10;
const RETRY_WINDOW_MS = 30_000;

export type { NetworkReading, NetworkState };

/** Loads the device's network state on first use, and again after a while when that failed. */
export function createNetworkBridge(load: () => NetworkState, clock: Clock = systemClock) {
  let service: NetworkState | null = null;
  let plain: NetworkState | null = null;
  let firstAttemptAt = 0;
  let nextAttemptAt = 0;
  let failures = 0;
  /** Type of the last connected network below the tunnel. */
  let underlay = 'unknown';
  let cachedType: string | null = null;

  /**
   * With our own tunnel up the device may report the type "vpn". Handed on, it would look
   * like a change of network and make the app rebuild that very tunnel.
   */
  function withoutOwnTunnel(reading: NetworkReading): NetworkReading {
    if (reading.type === 'vpn') return { ...reading, type: underlay };
    if (reading.isConnected !== false) underlay = reading.type;
    return reading;
  }

  function connect(device: NetworkState): NetworkState {
    plain = device;
    device.addEventListener((reading) => {
      cachedType = withoutOwnTunnel(reading).type.toLowerCase();
    });
    return {
      fetch: async () => withoutOwnTunnel(await device.fetch()),
      addEventListener: (listener) => device.addEventListener((reading) => listener(withoutOwnTunnel(reading))),
    };
  }

  /** Null while the service cannot be loaded. */
  function getNetInfoModule(): NetworkState | null {
    const now = clock.now();
    if (service || now < nextAttemptAt) return service;
    if (failures === 0) firstAttemptAt = now;
    if (now - firstAttemptAt > RETRY_WINDOW_MS) return null;
    try {
      service = connect(load());
    } catch {
      // An installed build may lack the native part; callers live with null.
      nextAttemptAt = now + RETRY_BASE_MS * 2 ** Math.min(failures, MAX_EXPONENT);
      failures += 1;
    }
    return service;
  }

  const getPlainNetwork = (): NetworkState | null => getNetInfoModule() && plain;

  return {
    getNetInfoModule,
    /** The same as the device tells it, for those who look for another app's VPN. */
    getPlainNetwork,

    /** Type of the last change seen, in lower case; null before the first. */
    getCachedNetworkType: (): string | null => cachedType,
    isCellularNetwork: (): boolean => cachedType === 'cellular',
    isWifiNetwork: (): boolean => cachedType === 'wifi',
  };
}
