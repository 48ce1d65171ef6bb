import type { BodyMarkerClass } from '@/utils/probes/site';

export type AxisAFailMode =
  | 'timeout_body'
  | 'dns_fail'
  | 'blocked'
  | 'tls_error'
  | 'timeout_connect'
  | 'phantom_204'
  | 'forbidden_unsigned_probe_artifact'
  | 'login_or_auth_required'
  | 'rate_limited'
  | 'ok_unexpected_body'
  | 'range_refuse'
  | 'http_5xx'
  | 'cdn_reach_fail'
  | 'http_4xx'
  | 'signed_video_ok'
  | 'signed_video_short_body'
  | 'forbidden_content_block';

/** "bo_published": from the backend's pool. "invalid": from there, but without a signature. */
export type UrlSource = 'synthetic' | 'unsigned_fallback' | 'bo_published' | 'invalid';

/** What one playback URL delivered. */
export interface VideoplaybackProbeResult {
  /** May carry a signature: logs name the `host`. */
  url: string;
  host: string;
  /** The leg in use when the probe ended. */
  chosenLegTag: string;
  exitIpClass: string;
  httpCode?: number;
  bodyBytes: number;
  durationMs: number;
  exitCode: number;
  failmode: AxisAFailMode;
  /** A signed URL delivered video. */
  segmentReachable: boolean;
  bodySampleB64?: string;
  responseHeadersFiltered?: Record<string, string>;
  bodyReadPath?: 'no_body' | 'text_ok' | 'aborted' | 'text_failed';
  bodyMarkerClass?: BodyMarkerClass;
  urlSource: UrlSource;
  signed: boolean;
  sigParamPresent: boolean;
  signedUrlAgeSeconds?: number;
  probeNodeId: number;
  mintingNodeId: number | 'none';
  nodeMatch: boolean;
}
