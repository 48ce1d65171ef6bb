/*
 * Measures a TCP connection to each endpoint of a node, a few at a time, and turns the latencies
 * into report entries.
 */
import type { ProbeBatchResult } from '@/utils/connectivity-reporter';
import { measureLatencyTcpConnect } from '@/utils/nodes/latency';
import { endpointsOf, type Endpoint, type ProbeTarget } from './endpoints';

export type { ProbeTarget };

const AT_A_TIME = 3;

async function ping({ protocol, host, port }: Endpoint): Promise<ProbeBatchResult> {
  const { latency, reason } = await measureLatencyTcpConnect(host, port);
  return latency === null ? { protocol, ok: false, errorKind: reason } : { protocol, ok: true, latencyMs: latency };
}

/** Which of a node's protocols the network lets through; null when the run was called off. Never rejects. */
export async function probeProtocols(target: ProbeTarget, mayGoOn: () => boolean): Promise<ProbeBatchResult[] | null> {
  const waiting = endpointsOf(target);
  const results: ProbeBatchResult[] = [];
  while (waiting.length > 0 && mayGoOn()) {
    // Seven endpoints go out as 3, 3 and 1. Results keep the order of the endpoints, whichever
    // connection is quicker.
    results.push(...(await Promise.all(waiting.splice(0, AT_A_TIME).map(ping))));
  }
  // Asked again because the run may have been called off during the last batch; its results are
  // then dropped.
  return mayGoOn() ? results : null;
}
