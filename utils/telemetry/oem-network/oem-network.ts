import type { Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { describeCarrier, getCarrierInfo } from '@/utils/telemetry/carrier';
import { type CorrectiveQuestion, createCorrective } from './corrective';
import { createProbe, type OemNetInfoProbeResult } from './probe';

interface Occasion extends Pick<CorrectiveQuestion, 'treatCn' | 'previousStable'> {
  /** Copied into the log. */
  stateTransition: string;
}

/** Puts the phone's own view of the mobile network on record, for a connection that has no type. */
async function logCarrier(stateTransition: string, probe: OemNetInfoProbeResult): Promise<void> {
  const { oem, brand, model, netInfoType, netInfoIsConnected } = probe;
  const info = await getCarrierInfo();
  logApp('warn', '[NetInfoFallback] netinfo-unknown-carrier-fallback', {
    stateTransition,
    oem,
    brand,
    model,
    netInfoType,
    netInfoIsConnected,
    ...describeCarrier(info),
    carrierError: info.error ?? null,
  });
}

/** Notes in the log where a maker's Android contradicts itself about the network. It changes nothing. */
export function createOemNetwork(clock: Clock) {
  const probeOemNetInfo = createProbe(clock);
  const resolveCorrectiveNetworkType = createCorrective(clock);

  /** Never rejects. */
  async function runOemNetInfoProbeAndLog({ stateTransition, ...wishes }: Occasion): Promise<OemNetInfoProbeResult> {
    const probe = await probeOemNetInfo();
    const { netInfoType: raw, inconsistencies, oem } = probe;
    if (inconsistencies.length === 0) return probe;
    const { type, applied, reason } = resolveCorrectiveNetworkType({ raw, probe, ...wishes });
    logApp('info', '[oem-netinfo-corrective] resolved', {
      stateTransition,
      rawType: raw,
      correctiveType: type,
      applied,
      reason,
      inconsistencies,
      oem,
    });
    if (inconsistencies.includes('type-unknown-but-connected')) await logCarrier(stateTransition, probe);
    return probe;
  }

  return { runOemNetInfoProbeAndLog };
}
