import { asTrimmedText } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import type { ConnectivityEvent } from './events';
import { reportConnectivity } from './report';

const FIELD_LENGTH = 64;
const REASON_LENGTH = 32;
const DEFAULT_REASON = 'latency_threshold_3x';

type ExperimentObservation = Pick<ConnectivityEvent, 'nodeId' | 'protocol' | 'deviceId'> & {
  experimentId: string;
  variant: string;
  outcome: string;
};

export function reportExperiment(observation: ExperimentObservation): void {
  const { experimentId, variant, outcome } = observation;
  const fields = [experimentId, variant, outcome].map((text) => text.replace(/[:\s]/g, '_').slice(0, FIELD_LENGTH));
  reportConnectivity({
    ...observation,
    eventType: 'experiment_observation',
    errorCode: ['experiment', ...fields].join(':'),
  });
}

interface SlowProxyDrop {
  nodeId: number;
  outboundTagBefore: string;
  outboundTagAfter?: string;
  latencyMs: number;
  reason?: string;
  deviceId?: string;
}

let slowProxyDrops = 0;

export function reportSlowProxyDrop(drop: SlowProxyDrop): void {
  slowProxyDrops += 1;
  const { nodeId, outboundTagBefore, outboundTagAfter = '', latencyMs, deviceId } = drop;
  const reason = asTrimmedText(drop.reason) ?? DEFAULT_REASON;
  const facts = { nodeId, outboundTagBefore, outboundTagAfter, latencyMs, reason };
  logApp('info', `[SlowProxyDropReport] emit count=${slowProxyDrops}`, facts);
  reportConnectivity({
    nodeId,
    eventType: 'slow_proxy_drop',
    protocol: outboundTagBefore,
    latencyMs,
    errorCode: `slow_proxy:${reason.replace(/[:\s|]/g, '_').slice(0, REASON_LENGTH)}`,
    ...(deviceId !== undefined && { deviceId }),
    fromOutbound: outboundTagBefore,
    toOutbound: outboundTagAfter,
  });
}

/** How many drops were reported in this run of the app. */
export function getSlowProxyDropEmitCount(): number {
  return slowProxyDrops;
}
