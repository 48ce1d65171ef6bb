import type { ContentPlaneProbeArgs, ContentPlaneProbeSummary } from '@/utils/probes/records';
import { beginContentProbeRun, getVpnProbeScope, isVpnProbeScopeActive } from '@/utils/probes/scope';
import { isConnectionSwitchInFlight } from '@/utils/tunnel/connection-switch';
import { startFollowUps } from './follow-ups';
import { measure, type Measurements } from './measure';
import { refreshRenderOutcome } from './render-outcome';
import { reportMeasurements, reportSummary } from './report';
import { probeState } from './state';

/** Longer than the probes' own time-outs allow: the app was held up, and the times mean little. */
const STALE_AFTER_MS = 45_000;

/** What a run has to say when its tunnel has gone. */
function suppressed() {
  return { total: 0, pass: 0, fail: 0, results: [], stale: true, switchSuppressed: isConnectionSwitchInFlight() };
}

function tally({ sites, videoPlayback, delivery, throughput }: Measurements) {
  const counted = sites.filter((site) => !site.diagnostic_only_not_verdict);
  const pass = sites.filter((site) => site.ok).length;
  const videoPass = counted.filter((site) => site.ok).length;
  return {
    total: sites.length,
    pass,
    fail: sites.length - pass,
    videoPass,
    videoFail: counted.length - videoPass,
    videoTotal: counted.length,
    videoArtifactExcluded: sites.length - counted.length,
    results: sites,
    videoPlayback,
    segment_reachable_any: delivery.length > 0 ? delivery.some((row) => row.segmentReachable) : null,
    sustained_kbps: throughput.failmode === 'ok' ? throughput.throughputKbps : null,
  };
}

/**
 * Measures whether real content comes through the tunnel, now and whatever else is running.
 * A run that loses its tunnel or meets a switch records nothing and sends no event.
 */
export async function runContentPlaneProbe(args: ContentPlaneProbeArgs): Promise<ContentPlaneProbeSummary> {
  const asked = { trigger: args.trigger, nodeId: args.nodeId, protocol: args.protocol };
  if (isConnectionSwitchInFlight()) return { ...asked, elapsedMs: 0, ...suppressed() };

  const scope = getVpnProbeScope();
  const isOvertaken = () => !isVpnProbeScopeActive(scope) || isConnectionSwitchInFlight();
  const startedAt = Date.now();
  probeState.leftForeground = false;
  const endRun = beginContentProbeRun(scope);
  const measured = await measure(args).finally(endRun);
  if (isOvertaken()) return { ...asked, elapsedMs: Date.now() - startedAt, ...suppressed() };

  startFollowUps(measured);
  reportMeasurements(measured, args);
  const elapsedMs = Date.now() - startedAt;
  const stale = probeState.leftForeground || elapsedMs > STALE_AFTER_MS;
  const firstFrame = await refreshRenderOutcome();
  const summary = { ...asked, ...tally(measured), elapsedMs, stale, first_frame_rendered_any: firstFrame };
  if (isOvertaken()) return { ...summary, ...suppressed() };

  probeState.snapshot = { summary, recordedAt: Date.now() };
  reportSummary(summary, measured);
  return summary;
}
