import { errorMessage } from '@/utils/common/check';
import { claimTunnel, supersedeTunnel } from '@/utils/tunnel/tunnel-op';
import { StepFailure } from './failure';
import { announce, inOneFlight, isIsolatedTestInFlight } from './flight';
import { buildBase, isolate } from './profile';
import { probeSites } from './sites';
import { initEngine, openTunnel, safeRestore, waitForTunnelUp } from './tunnel';
import type { IsolatedTestParams, IsolatedTestReason, IsolatedTestResult } from './types';

const DEFAULT_NODE_NAME = '診斷測試';

type Findings = Omit<IsolatedTestResult, 'protocol' | 'startedAt' | 'elapsedMs'>;

const failed = (reason: IsolatedTestReason, reasonDetail: string): Findings => ({
  ok: false,
  reason,
  reasonDetail,
  siteResults: [],
});

async function runSteps(params: IsolatedTestParams): Promise<Findings> {
  const { protocol, nodeId, onProgress } = params;
  // After a disconnect or a sign-out no tunnel may come up.
  let claim = claimTunnel();
  const isWanted = () => !claim.isStopped();
  let outboundTag: string | undefined;
  let holdsTunnel = false;
  try {
    onProgress?.('building');
    const base = await buildBase(params);

    onProgress?.('isolating');
    const isolated = await isolate(base, protocol);
    outboundTag = isolated.outboundTag;
    const subject = { protocol, outboundTag };

    onProgress?.('installing');
    await initEngine(subject);
    if (isWanted()) {
      // A connect or a rebuild that began before the test would otherwise open its tunnel over the test's.
      claim = supersedeTunnel();
      announce('takesTunnel');
    }
    await openTunnel(subject, {
      profile: JSON.stringify(isolated.config),
      nodeName: params.nodeName || DEFAULT_NODE_NAME,
      isWanted,
      onLoading: () => (holdsTunnel = true),
      onConnecting: () => onProgress?.('connecting'),
    });
    await waitForTunnelUp(subject);

    onProgress?.('probing');
    const siteResults = await probeSites(subject, nodeId);

    onProgress?.('restoring');
    const restored = await safeRestore();
    onProgress?.('done');
    const findings = { ok: siteResults.some(({ ok }) => ok), outboundTag, siteResults };
    return restored.ok ? findings : { ...findings, reason: 'restore-failed', reasonDetail: restored.detail };
  } catch (error) {
    const isForeseen = error instanceof StepFailure;
    if (holdsTunnel || !isForeseen) await safeRestore();
    if (isForeseen) return { ...failed(error.reason, error.message), outboundTag };
    return failed('probe-failed', errorMessage(error));
  }
}

/**
 * Tests one protocol of one node on its own: opens a tunnel with nothing but its outbound, asks the sites
 * and closes it. That tunnel takes the place of a running one, which does not come back. Never rejects.
 */
export async function runIsolatedDiagnosticTest(params: IsolatedTestParams): Promise<IsolatedTestResult> {
  const start = { protocol: params.protocol, startedAt: Date.now() };
  if (isIsolatedTestInFlight()) return { ...start, ...failed('probe-failed', 'another-test-in-flight'), elapsedMs: 0 };
  const findings = await inOneFlight(() => runSteps(params));
  return { ...start, ...findings, elapsedMs: Date.now() - start.startedAt };
}
