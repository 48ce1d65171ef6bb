import type { NetworkReading, NetworkState } from '@/platform/network-state';
import { isWithin, systemClock, type Clock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';

const RETRY_BASE_MS = 200;
const MAX_EXPONENT = 10;
const RETRY_WINDOW_MS = 30_000;
/** At the end of our own tunnel the device tells of no network for a moment, though the one below is still there. */
const BETWEEN_NETWORKS_MS = 500;

export type { NetworkReading, NetworkState };

/** Types that name no network. */
export const NO_NETWORK: readonly string[] = ['none', 'unknown'];

/** Loads the device's network state on first use, and again after a while when that failed. */
export function createNetworkBridge(load: () => NetworkState, clock: Clock = systemClock) {
  let service: NetworkState | null = null;
  let plain: NetworkState | null = null;
  let firstAttemptAt = 0;
  let nextAttemptAt = 0;
  let failures = 0;
  /** Type of the last connected network below the tunnel. */
  let underlay = 'unknown';
  /** The last reading that the listeners have heard. */
  let told: NetworkReading | null = null;
  /** A reading of no network that they have yet to hear, as it may be over in a moment. */
  let loss: { reading: NetworkReading; at: number } | null = null;
  const lossTimer = createTimerSlot(clock);
  const listeners = new Set<(reading: NetworkReading) => void>();

  /**
   * With our own tunnel up the device may report the type "vpn". Handed on, it would look
   * like a change of network and make the app rebuild that very tunnel.
   */
  function withoutOwnTunnel(reading: NetworkReading): NetworkReading {
    if (reading.type === 'vpn') return { ...reading, type: underlay };
    if (reading.isConnected) underlay = reading.type;
    return reading;
  }

  /** By the clock, as timers stand still in a pocket. */
  const isMomentary = (): boolean => loss !== null && isWithin(BETWEEN_NETWORKS_MS, loss.at, clock.now());

  function endLoss(): void {
    loss = null;
    lossTimer.clear();
  }

  function tell(reading: NetworkReading): void {
    endLoss();
    told = reading;
    listeners.forEach((listener) => listener(reading));
  }

  function hear(reading: NetworkReading): void {
    if (reading.type === 'none' && told && told.type !== 'none') {
      if (loss) return;
      loss = { reading, at: clock.now() };
      return lossTimer.set(BETWEEN_NETWORKS_MS, () => tell(reading));
    }
    if (loss && told) {
      if (!isMomentary() || reading.type !== told.type) tell(loss.reading);
      else if (reading.isConnected === told.isConnected) return endLoss();
    }
    tell(reading);
  }

  function connect(device: NetworkState): NetworkState {
    plain = device;
    device.addEventListener((reading) => hear(withoutOwnTunnel(reading)));
    return {
      async fetch() {
        const reading = withoutOwnTunnel(await device.fetch());
        return reading.type === 'none' && told && isMomentary() ? told : reading;
      },
      addEventListener(listener) {
        listeners.add(listener);
        // Whoever comes later soon hears the present state too.
        if (told) void Promise.resolve().then(() => told && listeners.has(listener) && listener(told));
        return () => void listeners.delete(listener);
      },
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

  const getCachedNetworkType = (): string | null => told?.type.toLowerCase() ?? null;

  return {
    getNetInfoModule,
    /** The same as the device tells it. Only on Android 9 does that show another app's VPN. */
    getPlainNetwork,

    /** Type of the last change seen, in lower case; null before the first. */
    getCachedNetworkType,
    isCellularNetwork: (): boolean => getCachedNetworkType() === 'cellular',
    isWifiNetwork: (): boolean => getCachedNetworkType() === 'wifi',
  };
}
