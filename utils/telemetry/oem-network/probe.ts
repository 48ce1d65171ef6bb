import type { Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { getNetInfoModule, type NetworkReading } from '@/utils/network-state';
import { describePhone, type Phone } from './family';
import { detectInconsistencies, generationOf, hasChanged, type Inconsistency, typeOf } from './inconsistencies';

const FLAP_BURST_WINDOW_MS = 3_000;
const FLAP_BURST_THRESHOLD = 3;

export interface OemNetInfoProbeResult extends Phone {
  netInfoType: string;
  netInfoIsConnected: boolean | null;
  isWifiEnabled: boolean | null;
  cellularGeneration: string | null;
  isInternetReachable: boolean | null;
  inconsistencies: Inconsistency[];
  probedAt: number;
}

const NO_READING: NetworkReading = { type: 'unknown', isConnected: null, isInternetReachable: null, details: null };

function toResult(reading: NetworkReading, inconsistencies: Inconsistency[], probedAt: number): OemNetInfoProbeResult {
  return {
    ...describePhone(),
    netInfoType: typeOf(reading),
    netInfoIsConnected: reading.isConnected,
    isWifiEnabled: reading.details?.isWifiEnabled ?? null,
    cellularGeneration: generationOf(reading),
    isInternetReachable: reading.isInternetReachable,
    inconsistencies,
    probedAt,
  };
}

function logResult(result: OemNetInfoProbeResult, burstCount: number): void {
  const { oem, netInfoType, netInfoIsConnected: isConnected, inconsistencies: kinds } = result;
  const brief = { oem, netInfoType, isConnected };
  if (kinds.length === 0) return logApp('log', '[oem-netinfo-probe] clean', brief);
  const { brand, model, androidRelease, isWifiEnabled, cellularGeneration, isInternetReachable } = result;
  const facts = { brand, model, androidRelease, isWifiEnabled, cellularGeneration, isInternetReachable };
  logApp('warn', '[oem-netinfo-inconsistency] detected', { ...brief, ...facts, kinds, burstCount });
}

/** Reads the network's state once, and remembers enough of it to tell when the type flaps. */
export function createProbe(clock: Clock): () => Promise<OemNetInfoProbeResult> {
  let lastType: string | null = null;
  let lastGen: string | null = null;
  /** Stays as it is until the next change of type, however long that takes. */
  let burstCount = 0;
  let burstStartedAt = 0;

  function track(reading: NetworkReading, at: number): void {
    if (hasChanged(lastType, typeOf(reading))) {
      const isNewBurst = at - burstStartedAt > FLAP_BURST_WINDOW_MS;
      if (isNewBurst) burstStartedAt = at;
      burstCount = isNewBurst ? 1 : burstCount + 1;
    }
    lastType = typeOf(reading);
    lastGen = generationOf(reading);
  }

  return async () => {
    const probedAt = clock.now();
    const reading = await getNetInfoModule()
      ?.fetch()
      .catch(() => null);
    if (!reading) return toResult(NO_READING, [], probedAt);
    const kinds = detectInconsistencies(reading, lastType, lastGen);
    track(reading, probedAt);
    if (burstCount >= FLAP_BURST_THRESHOLD && !kinds.includes('type-flap-burst')) kinds.push('type-flap-burst');
    const result = toResult(reading, kinds, probedAt);
    logResult(result, burstCount);
    return result;
  };
}
