/*
 * Turns the video side of one run's measurements into two log lines and one marker. Each function
 * takes the same Measurements, picks out the parts it needs and spreads the node's fields in last.
 * They share no state and none waits for another, so their order does not matter.
 */
import { SPEED_TEST_HOST } from '@/settings/speed-test';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { normalizeSiteFamily, PROBE_SITES } from '@/utils/probes/records';
import { PROGRESS_BYTES } from '@/utils/probes/video';
import type { Measurements } from '../measure';

/** A row's address may carry a signature: the line names its host only. */
export function logDelivery({ delivery: rows, node }: Measurements): void {
  // Signed rows are counted apart from the total. Four hosts with one signed row, the only
  // reachable one, give pass 1, fail 3, signedCount 1, signedPass 1 and unsignedCount 3.
  const signed = rows.filter((row) => row.signed);
  const pass = rows.filter((row) => row.segmentReachable).length;
  logApp('info', '[ContentPlaneProbe] axis-a summary', {
    hosts: rows.length,
    pass,
    fail: rows.length - pass,
    signedCount: signed.length,
    signedPass: signed.filter((row) => row.segmentReachable).length,
    signedFailmodes: signed.map((row) => row.failmode),
    boPublishedCount: rows.filter((row) => row.urlSource === 'bo_published').length,
    unsignedFallbackCount: rows.filter((row) => row.urlSource === 'unsigned_fallback').length,
    unsignedCount: rows.length - signed.length,
    perHost: rows.map((row) => ({
      host: row.host,
      http: row.httpCode,
      bytes: row.bodyBytes,
      failmode: row.failmode,
      reachable: row.segmentReachable,
      urlSource: row.urlSource,
      signed: row.signed,
      sigParamPresent: row.sigParamPresent,
      signedUrlAgeSeconds: row.signedUrlAgeSeconds,
    })),
    ...node,
  });
}

/**
 * A failmode other than 'ok' raises the line to a warning.
 */
export function logThroughput({ throughput, node }: Measurements): void {
  logApp(throughput.failmode === 'ok' ? 'info' : 'warn', '[ContentPlaneProbe] axis-b summary', {
    host: SPEED_TEST_HOST,
    http: throughput.httpCode,
    bytes: throughput.bytesReceived,
    kbps: throughput.throughputKbps,
    windowMs: throughput.windowMs,
    failmode: throughput.failmode,
    exitCode: throughput.exitCode,
    ...node,
  });
}

/**
 * Site and family both derive from the thumbnails label, so they agree. The segment's result
 * travels beside the playback's, which lets a reader tell a failed playback from an unreachable
 * segment.
 */
export function fireVideoPlaybackOutcome({ videoPlayback, segment, node }: Measurements): void {
  const { label } = PROBE_SITES.thumbnails;
  fireMarker('sprint29-w6-video-playback-outcome', {
    site: label,
    site_family: normalizeSiteFamily(label),
    siteClass: 'google-video',
    video_playable: videoPlayback.videoPlayable,
    failmode: videoPlayback.failmode,
    diagnostic_only_not_verdict: true,
    segment_reachable: segment.reachable,
    segment_http_code: segment.httpCode,
    segment_failmode: segment.failmode,
    segment_elapsedMs: segment.elapsedMs,
    min_bytes: PROGRESS_BYTES,
    elapsedMs: videoPlayback.elapsedMs,
    ...node,
  });
}
