/*
 * Turns a playback probe into markers under two main names, one for the phases of an attempt and
 * one for its delivery. `reportPlaybackStart` fires the first phase and returns a closure that
 * holds the attempt's fields, and the caller runs that closure once when the download has ended. A
 * URL that was never requested gets the delivery marker alone, so it leaves no attempt without an
 * end.
 */
import { CN_CIDR_LIST_VERSION } from '@/settings/address-classes';
import { fireMarker } from '@/utils/fire-marker';
import type { ProbedNode } from '@/utils/probes/records';
import { nextPlaybackAttemptId } from '@/utils/telemetry/app-session';
import { classifyVideoResponse, derivePlayerErrorClass, deriveSprint32HostClass, transportStatesOf } from './classify';
import type { Download } from './download';
import { shapeFieldsOf, videoFieldsOf } from './playback-url';
import type { DataPlaneReadiness } from './readiness';
import type { VideoplaybackProbeResult } from './types';

const PLAYBACK_MARKER = 'sprint32-playback-outcome';
const DELIVERY_MARKER = 'sprint31-real-videoplayback-outcome';
/** From so many bytes on, a player would have had something to work with. */
export const PROGRESS_BYTES = 32_000;
/** Only a real player could tell these. */
const UNOBSERVABLE = { fallback_path: 'unknown_unobservable', client_type_negotiated: 'unknown' };

type Target = Pick<VideoplaybackProbeResult, 'url' | 'host' | 'urlSource' | 'signed'>;

/**
 * Shared by sent and unsent probes, so both fill the same columns. The URL itself is left out,
 * since it may carry a signature; only its host is reported.
 */
function deliveryFields(result: VideoplaybackProbeResult, { nodeId, protocol }: ProbedNode) {
  return {
    axis: 'videoplayback',
    host: result.host,
    chosen_leg_tag: result.chosenLegTag,
    http_code: result.httpCode,
    bytes_received: result.bodyBytes,
    duration_ms: result.durationMs,
    failmode: result.failmode,
    exit_code: result.exitCode,
    segment_reachable: result.segmentReachable,
    nodeId,
    protocol,
    url_source: result.urlSource,
    signed: result.signed,
    sig_param_present: result.sigParamPresent,
    signed_url_age_seconds: result.signedUrlAgeSeconds,
    minting_node_id: result.mintingNodeId,
    probe_node_id: result.probeNodeId,
    node_match: result.nodeMatch,
    exit_ip_class: result.exitIpClass,
  };
}

/** For a URL that was not worth a request. */
export function reportUnsentProbe(result: VideoplaybackProbeResult, node: ProbedNode): void {
  fireMarker(DELIVERY_MARKER, deliveryFields(result, node));
}

/** Reports the start of a playback attempt, and returns what reports the rest of it. */
export function reportPlaybackStart(target: Target, node: ProbedNode, readiness: DataPlaneReadiness) {
  const video = videoFieldsOf(target.url);
  // Built once, so that all phases carry the same attempt id. When the data plane was not ready,
  // `data_plane_ready` holds the gate's outcome text, such as "unknown_after_15s", so readers must
  // not take it for a plain boolean.
  const attempt = {
    playback_attempt_id: nextPlaybackAttemptId(),
    host_actual: target.host,
    host_class: deriveSprint32HostClass(target),
    url_source: target.urlSource,
    signed: target.signed,
    sig_param_present: target.signed,
    ...video,
    data_plane_ready: readiness.ready || readiness.final_outcome,
    data_plane_ready_at_ms: readiness.ready_at_ms,
    cn_cidr_list_version: CN_CIDR_LIST_VERSION,
    nodeId: node.nodeId,
    protocol: node.protocol,
    platform: 'android',
  };
  // `fields` is spread last and wins over a shared key of the same name.
  const firePhase = (phase: string, fields: object) => fireMarker(PLAYBACK_MARKER, { phase, ...attempt, ...fields });
  // Fired before the request goes out, so an attempt that never finishes still leaves a trace.
  firePhase('start', { ...UNOBSERVABLE, sabr_forced: null, decoder_error_class: 'none', bytes_received_sustained: 0 });

  return function reportEnd(result: VideoplaybackProbeResult, outcome: Download): void {
    const { bodyBytes, chosenLegTag } = result;
    const transfer = { bytes_received: bodyBytes, duration_ms: result.durationMs, http_code: result.httpCode };
    // Judged after the fact from the final size: 32,000 bytes count, 31,999 do not. A body that
    // broke off is recorded with 0 bytes and so never shows progress.
    if (bodyBytes >= PROGRESS_BYTES) {
      const flowing = { sabr_forced: false, decoder_error_class: 'none', bytes_received_sustained: bodyBytes };
      firePhase('progress', { ...transfer, ...flowing });
    }
    // `segment_transport_reached` asks only whether a status came back. A 403 therefore sets it
    // while `segment_reachable` stays false; a timeout before the head leaves both false.
    fireMarker(DELIVERY_MARKER, {
      ...deliveryFields(result, node),
      row_kind: 'real',
      is_placeholder: false,
      segment_transport_reached: result.httpCode !== undefined,
      body_sample_b64: result.bodySampleB64,
      response_headers_filtered: result.responseHeadersFiltered,
      body_read_path: result.bodyReadPath,
      body_marker_class: result.bodyMarkerClass,
      ...transportStatesOf(outcome),
      itag: video.itag,
    });
    // Only a signed video that came through closes with "end". An unsigned edge closes with
    // "error" even when it refuses as expected, so an error phase alone does not mean that the
    // edge is out of reach.
    firePhase(result.segmentReachable ? 'end' : 'error', {
      phase_emit_source: 'spec-2.0.45-d-s32-success-enum-aligned',
      first_frame_rendered: false,
      render_source: 'probe_self_exoplayer',
      player_error_class: derivePlayerErrorClass(result),
      ...UNOBSERVABLE,
      ...transfer,
      stalls_count: 0,
      exit_code: result.exitCode,
      error_class: result.failmode,
      response_protocol: 'unknown',
      content_type: result.responseHeadersFiltered?.['content-type'],
      outbound_tag: chosenLegTag,
      chosen_leg_tag: chosenLegTag,
      ...classifyVideoResponse(result),
      claim_boundary: 'probe_self_gate_not_user_facing',
    });
    // Synthetic addresses have no signature and stop here; their shape is the probe's own and has
    // nothing to compare.
    if (!target.signed) return;
    const shape = shapeFieldsOf(target.url);
    fireMarker('sprint32-url-shape-comparison', { ...shape, platform_url_source: target.urlSource });
  };
}
