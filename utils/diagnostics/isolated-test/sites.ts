import { fireMarker } from '@/utils/fire-marker';
import { runContentPlaneProbe } from '@/utils/probes/content';
import type { ContentProbeSiteResult } from '@/utils/probes/records';
import { StepFailure, stepFailed, type TestSubject } from './failure';
import { requireTunnelStillUp } from './tunnel';

/** Asks the sites through the tunnel that is up. */
export async function probeSites(subject: Required<TestSubject>, nodeId: number): Promise<ContentProbeSiteResult[]> {
  const { protocol, outboundTag } = subject;
  const probe = runContentPlaneProbe({ nodeId, protocol: outboundTag, trigger: 'manual' });
  const { stale, switchSuppressed, results } = await probe.catch((error: unknown) => {
    throw stepFailed('probe-failed', '[IsolatedTest] probe failed', subject, error);
  });
  if (stale && switchSuppressed) {
    throw new StepFailure('probe-suppressed-switch', 'connection switch in-flight; probe skipped');
  }
  await requireTunnelStillUp(subject);
  for (const { label, ok, httpCode, bodyBytes, elapsedMs, error } of results) {
    fireMarker('isolated-protocol-probe', {
      protocol,
      outbound_tag: outboundTag,
      site: label,
      ok,
      http_code: httpCode,
      bytes: bodyBytes,
      elapsed_ms: elapsedMs,
      error,
      node_id: nodeId,
    });
  }
  return results;
}
