import { PROBE_SITE_HOSTS, PROBE_VIDEO_ID } from '@/settings/content-probe';
import { asRecord, asText, parseJson } from '@/utils/common/check';
import { decodeInTurn } from '@/utils/common/long-text';
import { PROBE_HEADERS } from '@/utils/probes/records';
import { isCutShort, timedRequest, type RequestFailure } from '@/utils/probes/request';
import { getVpnProbeScope } from '@/utils/probes/scope';
import { extractGvsSegmentUrl, probeGvsSegmentArm, type GvsArmResult } from './stream-arm';

/** Reports carry a hash of its JSON text: the order of the keys counts. */
export const PLAYER_CLIENT = Object.freeze({
  clientName: 'ANDROID',
  clientVersion: '19.09.37',
  androidSdkVersion: 30,
  hl: 'en',
  gl: 'US',
});

const PLAYER_URL = `https://${PROBE_SITE_HOSTS.playerApi.host}/youtubei/v1/player`;
const REQUEST = {
  method: 'POST',
  headers: { ...PROBE_HEADERS, 'Content-Type': 'application/json', Accept: 'application/json' },
  body: JSON.stringify({ context: { client: PLAYER_CLIENT }, videoId: PROBE_VIDEO_ID }),
  timeoutMs: 8_000,
};
const KNOWN_STATUSES = [
  'OK',
  'LOGIN_REQUIRED',
  'UNPLAYABLE',
  'AGE_VERIFICATION_REQUIRED',
  'CONTENT_CHECK_REQUIRED',
  'ERROR',
  'LIVE_STREAM_OFFLINE',
];

export interface InnerTubePlayerResult {
  /** The playability status, or "probe_unavailable" with an `unavailableKind`. */
  status: string;
  reason?: string;
  httpCode?: number;
  /** A known playability status was read. */
  parseOk: boolean;
  elapsedMs: number;
  unavailableKind?: string;
  /** What the API said with a status other than 200. */
  errorStatus?: string;
  errorReason?: string;
  /** "not_attempted": there was no usable answer. "player_unavailable": it named no stream on the video CDN. */
  gvsStatus: GvsArmResult['gvsStatus'] | 'not_attempted' | 'player_unavailable';
  gvsHttpCode?: number;
  gvsElapsedMs?: number;
  gvsVsPlayerDivergence?: 'not_applicable' | 'player-ok-gvs-ok' | 'player-ok-gvs-fail';
  visitorIdPresent?: boolean;
}

type StreamFindings = Pick<
  InnerTubePlayerResult,
  'gvsStatus' | 'gvsHttpCode' | 'gvsElapsedMs' | 'gvsVsPlayerDivergence'
>;

const textIn = (answer: unknown, part: string, field: string) => asText(asRecord(asRecord(answer)?.[part])?.[field]);

const unavailable = (unavailableKind: string) => ({ status: 'probe_unavailable', parseOk: false, unavailableKind });

function readFailure({ phase, kind, message }: RequestFailure) {
  if (phase === 'body') return unavailable(isCutShort(kind) ? 'timeout_body' : 'json_parse_fail');
  return unavailable(isCutShort(kind) ? 'timeout' : message.slice(0, 48) || 'unknown');
}

function readRefusal(status: number, answer: unknown) {
  return {
    ...unavailable(`http_${status}`),
    errorStatus: (textIn(answer, 'playabilityStatus', 'status') ?? textIn(answer, 'error', 'status'))?.slice(0, 40),
    errorReason: (textIn(answer, 'playabilityStatus', 'reason') ?? textIn(answer, 'error', 'message'))?.slice(0, 120),
  };
}

function readPlayability(answer: unknown) {
  const status = textIn(answer, 'playabilityStatus', 'status');
  if (status === null) return unavailable('no_playability_status');
  if (!KNOWN_STATUSES.includes(status)) return { ...unavailable('unknown_status'), reason: status.slice(0, 60) };
  return { status, parseOk: true, reason: textIn(answer, 'playabilityStatus', 'reason')?.slice(0, 120) };
}

/** Whatever the playability says: a stream that is handed out is tried. */
async function tryStream(answer: unknown, signal: AbortSignal): Promise<StreamFindings> {
  const url = extractGvsSegmentUrl(answer);
  if (url === null) return { gvsStatus: 'player_unavailable', gvsVsPlayerDivergence: 'not_applicable' };
  const arm = await probeGvsSegmentArm(url, signal);
  return { ...arm, gvsVsPlayerDivergence: arm.gvsStatus === 'ok' ? 'player-ok-gvs-ok' : 'player-ok-gvs-fail' };
}

/** Asks the video site's player API for a video, as the site's own app would. Never rejects. */
export async function probeInnerTubePlayer(): Promise<InnerTubePlayerResult> {
  const { signal } = getVpnProbeScope();
  const outcome = await timedRequest(PLAYER_URL, { ...REQUEST, signal }, (reply) => reply.bytes());
  // An answer that lists every format of a video is as long as a page.
  const answer = outcome.failed ? null : parseJson(await decodeInTurn(outcome.value));
  const httpCode = outcome.head?.status;
  const unanswered = { httpCode, elapsedMs: outcome.elapsedMs, gvsStatus: 'not_attempted' } as const;
  if (httpCode !== undefined && httpCode !== 200) return { ...unanswered, ...readRefusal(httpCode, answer) };
  if (outcome.failed) return { ...unanswered, ...readFailure(outcome) };
  if (answer === null) return { ...unanswered, ...unavailable('json_parse_fail') };

  const stream = await tryStream(answer, signal);
  return {
    ...stream,
    ...readPlayability(answer),
    httpCode,
    elapsedMs: outcome.elapsedMs + (stream.gvsElapsedMs ?? 0),
    visitorIdPresent: textIn(answer, 'responseContext', 'visitorData') !== null,
  };
}
