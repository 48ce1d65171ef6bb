/*
 * Reports one site result twice, as a log line and as a marker. Both spread the same block of
 * fields, built once, so they cannot disagree on whether a connection switch was under way. The
 * log keeps the full final URL, while the marker cuts it to 96 characters.
 */
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { CONTROL_SITE_LABELS, normalizeSiteFamily, type ContentProbeSiteResult } from '@/utils/probes/records';
import { isConnectionSwitchInFlight } from '@/utils/tunnel/connection-switch';
import type { Measurements } from '../measure';

const MARKER_URL_CHARS = 96;

export function reportSite(site: ContentProbeSiteResult, { node, deviceClass }: Measurements): void {
  // Spread last in both reports, so a key added here overrides one of the same name there.
  const common = {
    ok: site.ok,
    bytes: site.bodyBytes,
    elapsedMs: site.elapsedMs,
    failmode: site.failmode,
    redirected: site.redirected,
    siteClass: CONTROL_SITE_LABELS.includes(site.label) ? 'control' : 'google',
    diagnostic_only_not_verdict: site.diagnostic_only_not_verdict,
    ...node,
    switch_suppressed: isConnectionSwitchInFlight(),
    body_keywords_detected: site.body_keywords_detected,
    body_first_chunk_bytes: site.body_first_chunk_bytes,
    body_sample_b64: site.body_sample_b64,
    raw_failmode: site.raw_failmode,
  };
  // The level follows ok alone: a failure during a switch or on a diagnostic-only site is a
  // warning too.
  logApp(site.ok ? 'info' : 'warn', '[ContentPlaneProbe] site result', {
    siteN: site.label,
    http: site.httpCode,
    keywordHits: site.keywordHits,
    error: site.error,
    finalUrl: site.finalUrl,
    deviceClass,
    ...common,
  });
  fireMarker('sprint29-w6-probe-site-outcome', {
    site: site.label,
    site_family: normalizeSiteFamily(site.label),
    http_code: site.httpCode,
    finalUrl: site.finalUrl?.slice(0, MARKER_URL_CHARS),
    ...common,
  });
}
