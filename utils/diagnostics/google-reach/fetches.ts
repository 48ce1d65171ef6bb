/*
 * Makes the single requests of the Google reach check and judges their answers. One fetch asks
 * only whether a service answers, another reads a page and looks for a marker that proves it is
 * the real one, and a third looks up a host and records its address. All of them go through the
 * VPN probe scope's signal under the same time limit, and failures of a request come back as
 * results.
 */
import { GOOGLE_DOH_ENDPOINT } from '@/settings/resolvers';
import { decodeInTurn } from '@/utils/common/long-text';
import { recordProbeResolution } from '@/utils/probe-flight-registry';
import { fireProbeHeadersApplied, PROBE_HEADERS } from '@/utils/probes/records';
import {
  aRecordsUrl,
  ASK_FOR_DNS_JSON,
  isCutShort,
  readARecords,
  timedRequest,
  type ReplyHead,
} from '@/utils/probes/request';
import { getVpnProbeScope } from '@/utils/probes/scope';
import { errorKindOf } from './error-kind';

const TIMEOUT_MS = 5_000;
const PROBE_BODY_SLICE_CHARS = 16_384;
/** A page this long without its marker was more likely redesigned than replaced. */
const MARKER_DRIFT_MIN_CHARS = 5_000;
export const MARKER_DRIFT = 'degraded_marker_drift';

const HEADERS = { ...PROBE_HEADERS, 'Cache-Control': 'no-cache' };
/**
 * A function and not a constant, so that each request takes the signal of the scope that is
 * current when it starts.
 */
const throughTunnel = () => ({ signal: getVpnProbeScope().signal, timeoutMs: TIMEOUT_MS });
/**
 * Checks the shape only: it passes over aliases and IPv6 text, but does not limit each number to
 * 255.
 */
const DOTTED_IPV4 = /^\d{1,3}(\.\d{1,3}){3}$/;

export interface ReachFetchResult {
  ok: boolean;
  /** Until the head of the reply, or until the failure. */
  latencyMs: number;
  status?: number;
  errorKind: string | null;
  /** In characters. */
  bodyBytes?: number;
  bodySlice?: string;
  finalUrl?: string | null;
  retryAfter?: string | null;
}

export const resolverUrl = (host: string) => aRecordsUrl(GOOGLE_DOH_ENDPOINT, host);

/** Whether a service answers at all. */
export async function timedFetch(url: string): Promise<ReachFetchResult> {
  fireProbeHeadersApplied('google-reach-probe-head');
  const request = { method: 'HEAD', headers: HEADERS, ...throughTunnel() };
  const outcome = await timedRequest(url, request, ({ status }) => status);
  if (outcome.failed) return { ok: false, latencyMs: outcome.elapsedMs, errorKind: errorKindOf(outcome) };
  const status = outcome.value;
  // Redirect statuses count as an answer too, so 399 is ok and 400 is not. An HTTP refusal leaves
  // errorKind null, and the status tells the reason.
  return { ok: status >= 200 && status < 400, latencyMs: outcome.headMs, status, errorKind: null };
}

/**
 * The status is judged before the marker, so an error page that happens to hold the marker still
 * fails.
 */
function judgePage(head: ReplyHead, latencyMs: number, body: string, marker: RegExp): ReachFetchResult {
  const { status } = head;
  const bodySlice = body.slice(0, PROBE_BODY_SLICE_CHARS);
  const finalUrl = head.url || null;
  const retryAfter = head.header('retry-after');
  const page = { latencyMs, status, bodyBytes: body.length, bodySlice, finalUrl, retryAfter };
  if (!head.ok) return { ...page, ok: false, errorKind: `http_${status}` };
  // Only the slice is searched, so a marker that begins after 16,384 characters is not found. The
  // pattern must not have the g or y flag, with which test() would resume from its last position.
  if (marker.test(bodySlice)) return { ...page, ok: true, errorKind: null };
  // The whole body's length decides here: 4,999 characters without the marker give
  // marker_not_found, 5,000 give the drift kind.
  return { ...page, ok: false, errorKind: body.length >= MARKER_DRIFT_MIN_CHARS ? MARKER_DRIFT : 'marker_not_found' };
}

/** Whether a page comes, and is the real one. */
export async function timedFetchVerifyBody(url: string, marker: RegExp): Promise<ReachFetchResult> {
  fireProbeHeadersApplied('google-reach-probe-verify-body');
  const request = { headers: { ...HEADERS, Accept: 'text/html,*/*' }, ...throughTunnel() };
  const outcome = await timedRequest(url, request, (reply) => reply.bytes());
  // The latency is the time to the head, so a slow body does not add to it.
  if (!outcome.failed) return judgePage(outcome.head, outcome.headMs, await decodeInTurn(outcome.value), marker);
  // A refusal is told by its status, whatever became of its body.
  if (outcome.phase === 'body' && !outcome.head.ok) return judgePage(outcome.head, outcome.headMs, '', marker);
  // When a request is cut short after its head had come, the status is kept to show how far it
  // got. Before the head there is none.
  const status = isCutShort(outcome.kind) ? outcome.head?.status : undefined;
  return { ok: false, latencyMs: outcome.elapsedMs, status, errorKind: errorKindOf(outcome) };
}

/** Keeps the class of address that a host has for the app. Without an answer nothing is kept. */
export async function gap031ResolveAndRecord(host: string): Promise<void> {
  const headers = { ...HEADERS, ...ASK_FOR_DNS_JSON };
  const request = { headers, ...throughTunnel() };
  const outcome = await timedRequest(resolverUrl(host), request, (reply) => (reply.ok ? reply.json() : null));
  const address = outcome.failed ? undefined : readARecords(outcome.value).find((data) => DOTTED_IPV4.test(data));
  if (address) recordProbeResolution(host, address);
}
