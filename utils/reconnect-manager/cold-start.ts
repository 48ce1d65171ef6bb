import { keyValue } from '@/platform/key-value';
import { errorMessage } from '@/utils/common/check';
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';
import { probeProtocols, type ProbeTarget } from '@/utils/protocol-probe-runner';

export type ColdStartProbeTarget = ProbeTarget;

interface ColdStartProbe {
  userId: number;
  nodeId: number;
  target: ColdStartProbeTarget;
  /** False once the tunnel is in doubt or gone: what is measured then says nothing of the node. */
  isConnected: () => boolean;
}

const DONE_KEY_PREFIX = 'coldstart_probe:done:';
const REPORT = { eventType: 'latency_report', protocol: 'cold_start_probe', errorCode: 'cold_start_probe' } as const;

/** Tells the backend, once for each user, which of a node's protocols their network lets through. Never rejects. */
export async function runColdStartProbe({ userId, nodeId, target, isConnected }: ColdStartProbe): Promise<void> {
  const doneKey = `${DONE_KEY_PREFIX}${userId}`;
  try {
    if ((await keyValue.get(doneKey)) !== null) return;
    const probeBatch = await probeProtocols(target, isConnected);
    if (!probeBatch) return;
    reportConnectivity({ nodeId, ...REPORT, probeBatch });
    await keyValue.set(doneKey, String(Date.now()));
  } catch (error) {
    logApp('warn', '[ColdStartProbe] failed', { nodeId, error: errorMessage(error) });
  }
}
