/*
 * Condenses the video CDN requests of a run into one outcome for the fallback leg. The CDN's entry
 * in the site list triggers the report, while the figures come from the delivery rows of the same
 * CDN. Where there is no such row, the site's own code, failmode and time stand in.
 */
import { VIDEO_CDN_DOMAIN } from '@/settings/content-probe';
import { fireMarker } from '@/utils/fire-marker';
import { normalizeSiteFamily, type ContentProbeSiteResult } from '@/utils/probes/records';
import type { VideoplaybackProbeResult } from '@/utils/probes/video';
import type { Measurements } from '../measure';

const REFUSALS = [
  'forbidden_content_block',
  'forbidden_unsigned_probe_artifact',
  'login_or_auth_required',
  'signed_video_403_unexpected',
];

const isVideoCdn = (host: string) => normalizeSiteFamily(host) === VIDEO_CDN_DOMAIN;

function wasRefused({ bodyMarkerClass, failmode, httpCode }: VideoplaybackProbeResult): boolean {
  if (bodyMarkerClass === 'google_security_stub_403') return true;
  // 'ok_unexpected_body' is a refusal only together with a 403; with a 200 it is not.
  return REFUSALS.includes(failmode) || (failmode === 'ok_unexpected_body' && httpCode === 403);
}

function outcomeOf(rows: VideoplaybackProbeResult[]): string {
  // The order ranks the rows: one refusal outweighs any success, and one success outweighs any
  // timeout.
  if (rows.some(wasRefused)) return 'probe_login_required';
  if (rows.some((row) => row.failmode === 'signed_video_ok' && row.segmentReachable)) return 'probe_http_success';
  const timedOut = rows.some(({ failmode }) => failmode === 'timeout_connect' || failmode === 'timeout_body');
  return timedOut ? 'probe_timeout' : 'probe_other';
}

/** How the video CDN fared over the fallback leg. Only the CDN's own site has anything to tell. */
export function fireRouteExperiment(site: ContentProbeSiteResult, { delivery, node }: Measurements): void {
  if (!isVideoCdn(site.label)) return;
  const rows = delivery.filter((row) => isVideoCdn(row.host));
  const [first] = rows;
  // Bytes are summed over all rows, but code, failmode and time come from the first. Without rows
  // the report shows 1 attempt, 0 bytes and 'probe_other'.
  fireMarker('sprint32-googlevideo-route-via-vlessfb-probe-outcome', {
    attempt_count: rows.length || 1,
    outcome: outcomeOf(rows),
    tier_gate_check_passed: true,
    route_taken: 'vless-fb',
    http_code: first?.httpCode || site.httpCode || 0,
    failmode: first?.failmode ?? site.failmode,
    bytes: rows.reduce((sum, row) => sum + row.bodyBytes, 0),
    elapsedMs: first?.durationMs ?? site.elapsedMs,
    outcome_source: 'axis_a_videoplayback',
    axis_a_host_count: rows.length,
    ...node,
  });
}
