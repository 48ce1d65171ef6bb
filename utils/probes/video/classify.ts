/*
 * Translates the outcome of a video download into the separate words that reports use: a failmode,
 * the state of the connection, what a player would have met, and the class of the host. The
 * functions are pure and share no state. Whether the address was signed is passed in by the caller
 * and changes the meaning of the same status, above all of 200, 206 and 403.
 * `derivePlayerErrorClass` builds on a failmode that has already been worked out.
 */
import { isCutShort, type RequestFailureKind } from '@/utils/probes/request';
import type { Download } from './download';
import type { AxisAFailMode, UrlSource } from './types';

/** The values that reports know for two fields; the probes here give some of them only. */
export const SPRINT32_HOST_CLASS_VALUES = [
  'signed_host',
  'cron_published_host',
  'synthetic_host',
  'generate_204_host',
  'unknown',
] as const;
export const DECODER_ERROR_CLASS_VALUES = [
  'none',
  'codec',
  'drm',
  'network',
  'timeout',
  'sabr_forced',
  'unknown_403_text_plain',
  'other',
] as const;

type HostClass = (typeof SPRINT32_HOST_CLASS_VALUES)[number];

export interface VideoResponseClass {
  /** The CDN refused a good signature because it serves this video by its newer streaming protocol only. */
  sabr_forced: boolean | null;
  decoder_error_class: (typeof DECODER_ERROR_CLASS_VALUES)[number];
  bytes_received_sustained: number;
}

const isDelivery = (status: number | undefined) => status === 200 || status === 206;

function failModeOfKind(kind: RequestFailureKind): AxisAFailMode {
  if (kind === 'dns') return 'dns_fail';
  if (kind === 'tls') return 'tls_error';
  return isCutShort(kind) ? 'timeout_connect' : 'blocked';
}

/**
 * Single statuses are tested before the ranges that contain them, so 429 is `rate_limited` and 404
 * falls through to `http_4xx`. What is left below 400, such as a 302 or a 204 with a body, is
 * `cdn_reach_fail`.
 */
function failModeOfReply(status: number, bodyBytes: number, signed: boolean): AxisAFailMode {
  if (status === 204 && bodyBytes === 0) return 'phantom_204';
  if (isDelivery(status) && !signed) return 'ok_unexpected_body';
  if (isDelivery(status)) return bodyBytes > 0 ? 'signed_video_ok' : 'signed_video_short_body';
  if (status === 403) return signed ? 'forbidden_content_block' : 'forbidden_unsigned_probe_artifact';
  if (status === 401) return 'login_or_auth_required';
  if (status === 429) return 'rate_limited';
  if (status === 405 || status === 416) return 'range_refuse';
  if (status >= 500) return 'http_5xx';
  return status < 400 ? 'cdn_reach_fail' : 'http_4xx';
}

export function classifyAxisAOutcome(outcome: Download, signed: boolean): AxisAFailMode {
  if (!outcome.failed) return failModeOfReply(outcome.head.status, outcome.value.length, signed);
  // A download that breaks off in its body is judged by its status with zero bytes: a signed 206
  // gives `signed_video_short_body`, while a 403 keeps its usual meaning.
  if (outcome.phase === 'body') return failModeOfReply(outcome.head.status, 0, signed);
  return outcome.timedOut ? 'timeout_body' : failModeOfKind(outcome.kind);
}

/**
 * Kinds without a row, such as `network`, leave both states `unknown`. For `tls`, the TCP
 * connection must have stood before the handshake could fail.
 */
const STATES_AFTER: Partial<Record<RequestFailureKind, readonly [tcp: string, tls: string]>> = {
  refused: ['refused', 'not_attempted'],
  reset: ['reset', 'unknown'],
  tls: ['connected', 'handshake_fail'],
  aborted: ['timeout', 'not_attempted'],
  timeout: ['timeout', 'not_attempted'],
  dns: ['unknown', 'not_attempted'],
};

/** How far the connection got. When our own time ran out first, nothing is known of it. */
export function transportStatesOf(outcome: Download): { tcp_state?: string; tls_state?: string } {
  // A failure in the body comes after the head has arrived, so the connection and the handshake
  // had both succeeded.
  if (!outcome.failed || outcome.phase === 'body') return { tcp_state: 'connected', tls_state: 'handshake_ok' };
  if (outcome.timedOut) return {};
  const [tcp_state, tls_state] = STATES_AFTER[outcome.kind] ?? ['unknown', 'unknown'];
  return { tcp_state, tls_state };
}

/** What a player would have made of the reply. */
export function classifyVideoResponse(reply: {
  httpCode?: number;
  responseHeadersFiltered?: Record<string, string>;
  bodyBytes: number;
  signed: boolean;
}): VideoResponseClass {
  const { httpCode, bodyBytes, signed, responseHeadersFiltered: headers = {} } = reply;
  const { 'content-type': type = '', 'content-length': length = '', server = '' } = headers;
  const verdict = (sabr_forced: boolean | null, decoder_error_class: VideoResponseClass['decoder_error_class']) => ({
    sabr_forced,
    decoder_error_class,
    bytes_received_sustained: bodyBytes,
  });
  // Zero and undefined both mean that no status came.
  if (!httpCode) return verdict(null, 'timeout');
  if (isDelivery(httpCode) && /^video\//i.test(type) && bodyBytes > 0) return verdict(false, 'none');
  if (httpCode !== 403) return verdict(null, 'other');
  // Settled before the headers are looked at: without a signature, a 403 cannot tell whether a
  // good one would have been refused.
  if (!signed) return verdict(null, 'unknown_403_text_plain');
  // A numeric `content-length` outranks the bytes counted, so a declared 12 is not empty even if
  // none were read. A missing or malformed length falls back to `bodyBytes`.
  const isEmpty = (/^\d+$/.test(length) ? Number(length) : bodyBytes) === 0;
  // The space after `gvs` is required: `gvs 1.0` fits, a bare `gvs` does not.
  const isBareRefusal = isEmpty && /^text\/plain/i.test(type) && /^gvs /i.test(server);
  return isBareRefusal ? verdict(true, 'sabr_forced') : verdict(null, 'other');
}

export function derivePlayerErrorClass({ failmode, httpCode = 0 }: { failmode: AxisAFailMode; httpCode?: number }) {
  if (failmode === 'signed_video_ok' || failmode === 'ok_unexpected_body') return 'none';
  // A missing status counts as 0 and matches no code, so only the failmode can then give
  // `network`. A 403 gives `network`, a 429 `other`.
  return failmode === 'blocked' || [401, 403, 451].includes(httpCode) ? 'network' : 'other';
}

export function deriveSprint32HostClass({ urlSource, signed }: { urlSource: UrlSource; signed: boolean }): HostClass {
  // A published address without a signature falls through to `unknown`; a synthetic one keeps its
  // class whether signed or not.
  if (urlSource === 'bo_published' && signed) return 'signed_host';
  return urlSource === 'synthetic' ? 'synthetic_host' : 'unknown';
}
