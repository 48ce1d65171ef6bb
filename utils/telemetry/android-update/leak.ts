/*
 * Samples the networks while the tunnel is up and warns when a seeming leak spans 30 s. `observed`
 * carries the first and last leaking sample from one probe to the next, so the time measured
 * depends on how often the probe is called. A judged sample without a leak, or a probe without a
 * tunnel, sets it back.
 */
import { logApp } from '@/utils/logger';
import { type Android16NetworkAnomaly, describeNetworks, detectAndroid16NetworkAnomaly } from './networks';
import { readPostUpdateAgeMs } from './post-update';

const UDP_LEAK_MIN_SDK = 36;
const UDP_LEAK_PERSIST_MS = 30_000;
const NOT_OBSERVED = { firstLeakObservedAt: 0, lastLeakObservedAt: 0 };

let observed = NOT_OBSERVED;

/** For how long traffic has seemed to leave beside the tunnel; all 0 while it does not. */
export function getAndroid16LeakPersistenceState() {
  return { ...observed, persistedMs: Math.max(0, observed.lastLeakObservedAt - observed.firstLeakObservedAt) };
}

const seemsToLeak = ({ possibleLeak, activeNetworkPresent, activeNetworkHasVpn }: Android16NetworkAnomaly) =>
  possibleLeak && activeNetworkPresent === true && activeNetworkHasVpn === false;

interface LeakProbe {
  trigger: string;
  vpnActive: boolean;
}

/** Takes one sample, and warns once a leak has lasted. Null without a tunnel. Never rejects. */
export async function runAndroid16UdpLeakProbe(probe: LeakProbe): Promise<Android16NetworkAnomaly | null> {
  if (!probe.vpnActive) {
    observed = NOT_OBSERVED;
    return null;
  }
  const networks = await detectAndroid16NetworkAnomaly();
  // Returns before `observed` changes: a failed reading has `sdkInt` 0 and so neither ends nor
  // prolongs a running leak.
  if (networks.sdkInt < UDP_LEAK_MIN_SDK) return networks;
  const now = Date.now();
  // A start of 0 means none yet, so `||` sets it once; leaking samples at 15, 30 and 45 s give 0,
  // 15,000 and 30,000.
  observed = seemsToLeak(networks)
    ? { firstLeakObservedAt: observed.firstLeakObservedAt || now, lastLeakObservedAt: now }
    : NOT_OBSERVED;
  const { persistedMs } = getAndroid16LeakPersistenceState();
  if (persistedMs < UDP_LEAK_PERSIST_MS) return networks;
  // Reached by each leaking sample from 30 s on, not just by the first.
  logApp('warn', '[Android16-UDPLeak] possible leak detected', {
    trigger: probe.trigger,
    ...describeNetworks(networks),
    activeNetworkPresent: true,
    gate: 'active-net-v2',
    persistedMs,
    postUpdateAgeMs: await readPostUpdateAgeMs(now),
  });
  return networks;
}
