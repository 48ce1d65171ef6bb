/*
 * Sends the summary of a run three ways: as a marker, as a log line and as a connectivity report.
 * The first two take their common figures from headline(), so a field added there reaches both.
 * The third packs its counts into one short text instead.
 */
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { CONTENT_PROBE_SITES, type ContentPlaneProbeSummary, type VideoFindings } from '@/utils/probes/records';

export type CompleteSummary = ContentPlaneProbeSummary & VideoFindings;

function headline(summary: CompleteSummary) {
  return {
    pass: summary.pass,
    fail: summary.fail,
    total: summary.total,
    trigger: summary.trigger,
    videoPlayable: summary.videoPlayback.videoPlayable,
    videoFailmode: summary.videoPlayback.failmode,
    segment_reachable_any: summary.segment_reachable_any,
    sustained_kbps: summary.sustained_kbps,
    first_frame_rendered_any: summary.first_frame_rendered_any,
    stale: summary.stale,
  };
}

export function fireSummaryRecorded(summary: CompleteSummary): void {
  // siteCount is the length of the configured site list, whereas total comes from the summary, so
  // the two need not be equal.
  fireMarker('content-plane-probe-summary-recorded', {
    ...headline(summary),
    video_pass: summary.videoPass,
    video_fail: summary.videoFail,
    video_total: summary.videoTotal,
    video_artifact_excluded: summary.videoArtifactExcluded,
    siteCount: CONTENT_PROBE_SITES.length,
  });
}

export function logSummary(summary: CompleteSummary, deviceClass: string): void {
  const { videoPass, videoFail, videoTotal, videoArtifactExcluded, nodeId, protocol, elapsedMs } = summary;
  // The failures of a stale run may be the app's own.
  logApp(summary.fail > 0 && !summary.stale ? 'warn' : 'info', '[ContentPlaneProbe] summary', {
    ...headline(summary),
    videoPass,
    videoFail,
    videoTotal,
    videoArtifactExcluded,
    nodeId,
    protocol,
    elapsedMs,
    deviceClass,
  });
}

export function sendSummary(summary: CompleteSummary): void {
  const { nodeId, protocol, elapsedMs, pass, total, trigger, videoPlayback } = summary;
  // errorCode is filled for a run without failures too, so its presence signals no error. With 7
  // of 9 passed, trigger 'x' and no playable video it reads content_plane:7/9:x:vid=0.
  reportConnectivity({
    nodeId,
    eventType: 'content_plane_probe',
    protocol,
    latencyMs: elapsedMs,
    errorCode: `content_plane:${pass}/${total}:${trigger}:vid=${Number(videoPlayback.videoPlayable)}`,
  });
}
