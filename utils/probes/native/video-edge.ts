import { VIDEO_EDGE_HOSTS } from '@/settings/content-probe';
import { fireMarker } from '@/utils/fire-marker';
import { EXIT_CODES, PROBE_HEADERS, type ProbedNode } from '@/utils/probes/records';
import { timedRequest } from '@/utils/probes/request';
import { getVpnProbeScope, type VpnProbeScope } from '@/utils/probes/scope';
import { readExitAxis } from './exit';
import { exitFields, nodeFields } from './marker-fields';

const [EDGE_HOST] = VIDEO_EDGE_HOSTS;
const TIMEOUT_MS = 8_000;
const BOUNDED_RANGE = '0-524287';
const CHAIN_RANGE = '0-65535';
const CLIENTS = [
  { name: 'ANDROID_VR', potokenEligible: true },
  { name: 'TVHTML5', potokenEligible: true },
  { name: 'WEB', potokenEligible: false },
] as const;
const FIRST_CLIENT = CLIENTS[0].name;

/** `http_code` is 0 when no answer came. */
interface EdgeAnswer {
  http_code: number;
  failmode: string;
  exit_code: number;
}

const TIMED_OUT: EdgeAnswer = { http_code: 0, failmode: 'timeout', exit_code: EXIT_CODES.timeout };
const FAILED: EdgeAnswer = { http_code: 0, failmode: 'network_fail', exit_code: EXIT_CODES.connection };

/** Asks the video CDN for a range without a signature. Even a refusal shows that the edge is reached. */
async function askEdge(client: string, range: string, { signal }: VpnProbeScope): Promise<EdgeAnswer> {
  const url = `https://${EDGE_HOST}/videoplayback?c=${client}&range=${range}`;
  const headers = { ...PROBE_HEADERS, Range: `bytes=${range}` };
  const outcome = await timedRequest(url, { headers, signal, timeoutMs: TIMEOUT_MS }, ({ status }) => status);
  if (outcome.failed) return outcome.timedOut ? TIMED_OUT : FAILED;
  const status = outcome.value;
  return { http_code: status, failmode: status >= 200 && status < 400 ? 'ok' : `http_${status}`, exit_code: 0 };
}

/** What the two markers on the bounded range share. */
async function askBoundedRange(node: ProbedNode) {
  const startedAt = Date.now();
  const answer = await askEdge(FIRST_CLIENT, BOUNDED_RANGE, getVpnProbeScope());
  return {
    host: EDGE_HOST,
    bounded_range: `bytes=${BOUNDED_RANGE}`,
    ...answer,
    elapsed_ms: Date.now() - startedAt,
    exit_ip: readExitAxis().exitIp,
    ...exitFields(),
    ...nodeFields(node),
  };
}

function reachOf({ http_code, failmode, exit_code }: EdgeAnswer) {
  if (exit_code !== 0) return { reach_class: failmode, bounded_range_served: 'unknown' };
  if (http_code <= 0) return { reach_class: 'no_reach', bounded_range_served: 'no_reach' };
  return { reach_class: 'reached_tls_ok', bounded_range_served: http_code === 206 ? 'partial_206' : 'reached_non_206' };
}

export async function emitYtVideoplaybackReachMarker(node: ProbedNode): Promise<void> {
  const asked = await askBoundedRange(node);
  fireMarker('sprint-yt-vr-reach', {
    probe_kind: 'unsigned_videoplayback_get_with_c_param',
    c_param_hint: FIRST_CLIENT,
    visitor_data_mode: 'none_no_innertube_request',
    ...asked,
    ...reachOf(asked),
    claim_boundary: 'unsigned_videoplayback_reach_with_c_param_not_innertube_not_user_playback',
  });
}

function rangeClassOf({ http_code, failmode, exit_code }: EdgeAnswer): string {
  if (exit_code !== 0) return failmode;
  if (http_code === 206) return 'partial_206';
  if (http_code === 200) return 'full_200_range_ignored';
  return http_code > 0 ? 'reached_gated_or_other' : 'no_reach';
}

export async function emitYtGooglevideoBoundedRangeMarker(node: ProbedNode): Promise<void> {
  const asked = await askBoundedRange(node);
  fireMarker('sprint-yt-gv-bounded-range', {
    probe_kind: 'videoplayback_bounded_range_unsigned',
    ...asked,
    range_served_class: rangeClassOf(asked),
    claim_boundary: 'videoplayback_bounded_range_reach_class_not_throttle_verdict',
  });
}

export async function emitYtMultiClientFallbackMarker(node: ProbedNode): Promise<void> {
  // One scope for the whole chain: once its tunnel is gone, no later client is asked past it.
  const scope = getVpnProbeScope();
  const perClient: Record<string, { http_code: number; reach_class: string; effective: string }> = {};
  for (const { name, potokenEligible } of CLIENTS) {
    const { http_code } = await askEdge(name, CHAIN_RANGE, scope);
    const effective = potokenEligible ? 'reached_potoken_eligible' : 'reached_but_no_potoken';
    perClient[name] =
      http_code > 0
        ? { http_code, reach_class: 'reached', effective }
        : { http_code, reach_class: 'no_reach', effective: 'no_reach' };
  }
  const names = CLIENTS.map(({ name }) => name);
  fireMarker('sprint-yt-multiclient-fallback', {
    per_client: perClient,
    first_effective_client: names.find((name) => perClient[name]?.effective === 'reached_potoken_eligible') ?? 'none',
    client_chain: names.join('>'),
    ...exitFields(),
    ...nodeFields(node),
    claim_boundary: 'multiclient_reachability_chain_probe_self_not_user_app_fallback',
  });
}
