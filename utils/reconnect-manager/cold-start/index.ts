/*
 * Measures which of a node's endpoints accept a TCP connection and reports them in one batch for
 * each user. A stored key marks the users who are done. The endpoints are pinged in small groups,
 * and a tunnel lost on the way voids the whole batch and leaves the key unset.
 */
import { keyValue } from '@/platform/key-value';
import { errorMessage } from '@/utils/common/check';
import { reportConnectivity, type ProbeBatchResult } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';
import { measureLatencyTcpConnect } from '@/utils/nodes/latency';
import { endpointsOf, type ColdStartProbeTarget, type Endpoint } from './endpoints';

export type { ColdStartProbeTarget };

interface ColdStartProbe {
  userId: number;
  nodeId: number;
  target: ColdStartProbeTarget;
  /** False once the tunnel is in doubt or gone: what is measured then says nothing of the node. */
  isConnected: () => boolean;
}

const DONE_KEY_PREFIX = 'coldstart_probe:done:';
const PROBE_NAME = 'cold_start_probe';
const AT_A_TIME = 3;

async function ping({ protocol, host, port }: Endpoint): Promise<ProbeBatchResult> {
  const { latency, reason } = await measureLatencyTcpConnect(host, port);
  // Compared with null, so that a latency of 0 still counts as reached.
  return latency === null ? { protocol, ok: false, errorKind: reason } : { protocol, ok: true, latencyMs: latency };
}

async function measure({ target, isConnected }: ColdStartProbe): Promise<ProbeBatchResult[] | null> {
  const waiting = endpointsOf(target);
  const results: ProbeBatchResult[] = [];
  while (waiting.length > 0 && isConnected()) {
    // The splice empties the list as it goes, which ends the loop: four endpoints make a group of
    // three and one of one. Results keep the order of the endpoints, whichever answers first.
    results.push(...(await Promise.all(waiting.splice(0, AT_A_TIME).map(ping))));
  }
  // Asked once more because the tunnel may have gone during the last group.
  return isConnected() ? results : null;
}

/** Tells the backend, once for each user, which of a node's protocols their network lets through. Never rejects. */
export async function runColdStartProbe(probe: ColdStartProbe): Promise<void> {
  const { userId, nodeId } = probe;
  const doneKey = `${DONE_KEY_PREFIX}${userId}`;
  try {
    if ((await keyValue.get(doneKey)) !== null) return;
    const probeBatch = await measure(probe);
    if (!probeBatch) return;
    reportConnectivity({ nodeId, eventType: 'latency_report', protocol: PROBE_NAME, errorCode: PROBE_NAME, probeBatch });
    // Written last, so an error before this point leaves the user to be probed another time.
    await keyValue.set(doneKey, String(Date.now()));
  } catch (error) {
    logApp('warn', '[ColdStartProbe] failed', { nodeId, error: errorMessage(error) });
  }
}
