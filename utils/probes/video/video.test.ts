/*
 * Runs the video probes against a local service that plays the video CDN, the player API and the
 * speed test host. Each test sets a fault for a host, calls a probe and compares its result or the
 * markers it fired with the expected fields. The service is shared by the whole file, so faults
 * and recorded calls are cleared before each test. Pure helpers that read URLs and player answers
 * are tested beside the probes.
 */
import { PROBE_SITE_HOSTS, VIDEO_EDGE_HOSTS } from '@/settings/content-probe';
import { SPEED_TEST_HOST } from '@/settings/speed-test';
import { fired } from '@/tests/fixtures/fired-markers';
import { joinLocalService } from '@/tests/fixtures/local-service';
import { outwaitStall } from '@/tests/fixtures/stalls';
import type { LocalService } from '@/tools/service';
import type { Fault } from '@/tools/service/faults';
import {
  deriveInnerTubeNotAttemptedReason,
  derivePlayerStatusClass,
  probeAxisBTunnelThroughput,
  probeInnerTubePlayer,
  probeVideoSegmentReachability,
} from '.';
import { probeOneVideoplaybackUrl, type PlaybackRun } from './playback';
import { shapeFieldsOf, syntheticUrl, videoFieldsOf } from './playback-url';
import { extractGvsSegmentUrl } from './stream-arm';

// The mocked module has no getFireMarkerCount, so code that counts markers would throw here. RUN
// therefore brings a finished readiness verdict with it.
jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));

const [EDGE] = VIDEO_EDGE_HOSTS;
const PLAYER = PROBE_SITE_HOSTS.playerApi.host;
const NODE = { nodeId: 7, protocol: 'sk6' };
const MIB = 1_048_576;
/**
 * The controller behind this signal is not kept, so nothing can abort a run through it; runs end
 * by themselves or by their own time limits.
 */
const RUN: PlaybackRun = {
  ...NODE,
  signal: new AbortController().signal,
  readiness: { ready: true, attempt_index: 1, wait_ms: 0, ready_at_ms: 0, matched_tag: 'tag', final_outcome: 'ready' },
};

let service: LocalService;

beforeAll(async () => {
  service = await joinLocalService();
});
beforeEach(() => {
  // Without this a fault set for one host would leak into the next test, and the first delivery
  // marker could be that of an earlier one.
  service.faults.clear();
  jest.clearAllMocks();
});
afterAll(() => service.close());

describe('a playback URL', () => {
  const bareRefusal = { status: 403, headers: { server: 'gvs 1.0', 'content-type': 'text/plain' } };
  // The blanks push the words to offset 5,006, far beyond the 200 characters of the expected
  // sample.
  const filterPage = { status: 200, body: `<html>${' '.repeat(5000)}Access Denied</html>` };
  // Holds the opening tag and 194 blanks, in base64; a longer or shorter sample would fail the
  // comparison.
  const body_sample_b64 = btoa(filterPage.body.slice(0, 200));

  /** The fields of the delivery marker and of the last playback marker. */
  async function probe(url: string, fault: Fault) {
    service.faults.set(EDGE, fault);
    // The result is dropped on purpose of the comparison: these tests look at what the markers
    // report, not at what the call returns.
    await probeOneVideoplaybackUrl({ url, urlSource: 'bo_published' }, RUN);
    // Where both markers carry a field, the value of the playback marker wins, as it is spread
    // last.
    return { ...fired('sprint31-real-videoplayback-outcome')[0], ...fired('sprint32-playback-outcome').at(-1) };
  }

  // Each row gives the name, the fault, the failure mode, the exit code and further marker fields.
  // An HTTP refusal from 401 to 500 expects exit code 22, while 204 and 304 expect 0. The two 403
  // rows differ just in their body: an empty one sets sabr_forced to true, one with words leaves
  // it null. A broken flow keeps its 206 but ends as a short body with exit code 56.
  test.each<[string, Fault, string, number, object]>([
    [
      'is served',
      {},
      'signed_video_ok',
      0,
      { phase: 'end', bytes_received: MIB, sabr_forced: false, resolution: '360p' },
    ],
    [
      'is refused barely',
      bareRefusal,
      'forbidden_content_block',
      22,
      { sabr_forced: true, player_error_class: 'network' },
    ],
    ['is refused in words', { ...bareRefusal, body: 'no' }, 'forbidden_content_block', 22, { sabr_forced: null }],
    ['comes empty', { status: 200 }, 'signed_video_short_body', 0, { phase: 'error', body_read_path: 'no_body' }],
    [
      'breaks off',
      { flow: 'broken' },
      'signed_video_short_body',
      56,
      { http_code: 206, body_read_path: 'text_failed' },
    ],
    ['gets a 204', { status: 204 }, 'phantom_204', 0, {}],
    ['gets a 304', { status: 304 }, 'cdn_reach_fail', 0, {}],
    ['gets a 401', { status: 401 }, 'login_or_auth_required', 22, {}],
    ['gets a 404', { status: 404 }, 'http_4xx', 22, { player_error_class: 'other' }],
    ['gets a 416', { status: 416 }, 'range_refuse', 22, {}],
    ['gets a 429', { status: 429 }, 'rate_limited', 22, {}],
    ['gets a 500', { status: 500 }, 'http_5xx', 22, { tcp_state: 'connected', tls_state: 'handshake_ok' }],
    [
      'does not resolve',
      { transport: 'dns' },
      'dns_fail',
      6,
      { tls_state: 'not_attempted', segment_transport_reached: false },
    ],
    ['finds a closed port', { transport: 'refused' }, 'blocked', 7, { tcp_state: 'refused' }],
    ['is reset', { transport: 'reset' }, 'blocked', 7, { tcp_state: 'reset', player_error_class: 'network' }],
    ['fails TLS', { transport: 'tls' }, 'tls_error', 35, { tcp_state: 'connected', tls_state: 'handshake_fail' }],
    ['finds nobody', { transport: 'timeout' }, 'timeout_connect', 28, { tcp_state: 'timeout' }],
  ])('with a signature %s', async (_, fault, failmode, exit_code, more) => {
    // The URL is signed inside the test because the table is built before beforeAll has joined the
    // service.
    const fields = await probe(service.state.signedUrls.sign(EDGE), fault);
    // Reachable is derived from the failure mode, so the served row alone expects true; an empty
    // or broken 2xx answer does not count as reached.
    expect(fields).toMatchObject({ failmode, exit_code, segment_reachable: failmode === 'signed_video_ok', ...more });
    // Even the rows whose answer has a body must not report a sample of it when the URL is signed.
    expect(fields['body_sample_b64']).toBeUndefined();
  });

  // The first row sets no fault, so the refusal is the service's own answer to a URL without a
  // signature. The second shows that a 200 is no success here: a foreign page gives an unexpected
  // body, and this time a sample is expected.
  test.each<[string, Fault, string, object]>([
    ['is refused', {}, 'forbidden_unsigned_probe_artifact', { body_marker_class: 'google_security_stub_403' }],
    ["gets a filter's page", filterPage, 'ok_unexpected_body', { body_marker_class: 'interstitial', body_sample_b64 }],
  ])('without one %s', async (_, fault, failmode, more) => {
    const fields = await probe(syntheticUrl(), fault);
    expect(fields).toMatchObject({ failmode, signed: false, segment_reachable: false, ...more });
    // An unsigned URL must not fire the shape marker at all.
    expect(fired('sprint32-url-shape-comparison')).toEqual([]);
  });

  test('tells its video, format and shape', () => {
    const fieldsFor = (itag: string) => videoFieldsOf(`https://cdn.test/?id=short&itag=${itag}`);
    // The id is too malformed to be reported, so it becomes null instead of being passed on, while
    // the format number still yields its resolution.
    expect(fieldsFor('137')).toEqual({ itag: 137, resolution: '1080p', video_id: null });
    // Zero, a six-digit number and digits with a letter after them are each turned down as a
    // format number.
    expect(['0', '100000', '18p'].map((itag) => fieldsFor(itag).itag)).toEqual([null, null, null]);
    const bo_pool_shape = { host_prefix: 'r4---sn-ab1', itag: 22, client_shape: 'TV' };
    // The ip parameter is empty, yet counts as present. The host prefix expected above is the
    // first label of the host.
    const shape = shapeFieldsOf('https://r4---sn-ab1.cdn.test/?itag=22&c=TV&ip=');
    expect(shape).toMatchObject({ bo_pool_shape, ip_param_present: true });
  });
});

describe('the player API', () => {
  // Builds an answer with a playability status but no streaming data, so no stream can be asked
  // for.
  const answer = (status: string) => ({ body: { playabilityStatus: { status, reason: 'why' } } });
  const refusal = (status: number, name: string) => ({ status, body: { error: { status: name, message: 'why' } } });

  // Each row gives the fault, the expected part of the result, the reason why no stream was tried
  // and the status class. The case of the error name matters to the class: the upper-case name
  // with a 400 suggests a missing token, the lower-case one with a 500 gives precondition_other.
  // After a reset the kind is free text, so the row just holds it to 1 to 48 characters.
  test.each<[string, Fault, object, string, string]>([
    ['plays', {}, { status: 'OK', gvsStatus: 'ok', gvsHttpCode: 206, visitorIdPresent: true }, 'gvs_attempted', 'n/a'],
    [
      'wants a login',
      answer('LOGIN_REQUIRED'),
      { parseOk: true, reason: 'why' },
      'player_200_no_streamingdata',
      'auth_gate',
    ],
    [
      'says news',
      answer('NEW'),
      { unavailableKind: 'unknown_status', reason: 'NEW' },
      'player_200_no_streamingdata',
      'n/a',
    ],
    ['has no status', { body: {} }, { unavailableKind: 'no_playability_status' }, 'player_200_no_streamingdata', 'n/a'],
    [
      'sends a page',
      { body: '<html>' },
      { gvsStatus: 'not_attempted', httpCode: 200 },
      'player_json_parse_fail',
      'n/a',
    ],
    [
      'misses a proof',
      refusal(400, 'FAILED_PRECONDITION'),
      { unavailableKind: 'http_400', errorReason: 'why' },
      'player_400_failed_precondition',
      'missing_potoken_suspected',
    ],
    ['does not know the caller', refusal(400, 'UNAUTHENTICATED'), {}, 'player_4xx_auth', 'auth_gate'],
    [
      'refuses without JSON',
      { status: 403, body: 'no' },
      { unavailableKind: 'http_403' },
      'player_4xx_auth',
      'auth_gate',
    ],
    ['fails', refusal(500, 'failed_precondition'), { parseOk: false }, 'unclassified', 'precondition_other'],
    ['finds nobody', { transport: 'timeout' }, { status: 'probe_unavailable' }, 'player_timeout', 'n/a'],
    [
      'is reset',
      { transport: 'reset' },
      { unavailableKind: expect.stringMatching(/^.{1,48}$/) },
      'unclassified',
      'n/a',
    ],
  ])('%s', async (_, fault, expected, reason, statusClass) => {
    service.faults.set(PLAYER, fault);
    const result = await probeInnerTubePlayer();
    expect(result).toMatchObject(expected);
    expect(deriveInnerTubeNotAttemptedReason(result)).toBe(reason);
    // The reason derived one step earlier is an input here, so each row checks the two functions
    // as a chain.
    expect(derivePlayerStatusClass(reason, result.status, result.errorStatus)).toBe(statusClass);
  });

  test.each<[Fault, string]>([
    [{ status: 403 }, 'http_403'],
    [{ status: 404 }, 'stream_protection_required'],
    [{ transport: 'tls' }, 'fetch_error'],
  ])('hands out a stream, even without a status, that the CDN meets with %j', async (fault, gvsStatus) => {
    // The body has no playability status, which shows that the stream is tried on the strength of
    // its URL alone.
    service.faults.set(PLAYER, { body: { streamingData: { formats: [{ url: syntheticUrl() }] } } });
    service.faults.set(EDGE, fault);
    expect(await probeInnerTubePlayer()).toMatchObject({ gvsStatus, gvsVsPlayerDivergence: 'player-ok-gvs-fail' });
    // The one-byte range proves that the last request to the edge came from the stream check; the
    // segment probe asks for a longer range.
    expect(service.requests(EDGE).at(-1)?.header('range')).toBe('bytes=0-0');
  });

  test('cannot send the app anywhere but to the video CDN', () => {
    // In turn: a lookalike ending without the dot, the domain as a prefix, as a user name and in
    // the path, then a foreign port and a foreign scheme.
    const elsewhere = [
      'https://evilgooglevideo.com/v',
      'https://a.googlevideo.com.evil.test/v',
      'https://a.googlevideo.com@evil.test/v',
      'https://evil.test/.googlevideo.com',
      'https://a.googlevideo.com:8443/v',
      'ftp://a.googlevideo.com/v',
    ];
    // The leading null checks that an entry which is no record is skipped and does not end the
    // search.
    const adaptiveFormats = [null, ...elsewhere.map((url) => ({ url }))];
    // Adaptive formats are searched first, so this entry is reached only if every address before
    // it was turned down. Its capitals come back in lower case because the parsed address is
    // returned.
    const formats = [{ url: 'https://A.GoogleVideo.com/v' }];
    expect(extractGvsSegmentUrl({ streamingData: { adaptiveFormats, formats } })).toBe('https://a.googlevideo.com/v');
  });
});

// The first row stalls the body of a 404 and still expects a reachable CDN: the head settles it.
test.each<[Fault, object]>([
  [{ status: 404, body: 'none', flow: 'stalled' }, { reachable: true, httpCode: 404, failmode: 'ok' }],
  [{ transport: 'refused' }, { reachable: false, failmode: 'connect_refused' }],
])('the segment probe meets %j', async (fault, expected) => {
  service.faults.set(EDGE, fault);
  expect(await probeVideoSegmentReachability()).toMatchObject(expected);
});

// The short body is one byte under the floor of 700,000. A broken flow reports 0 bytes although
// its head arrived, and a complete 403 has exit code 0 because its transfer ended normally.
test.each<[string, Fault, string, number, number]>([
  ['comes whole', {}, 'ok', 0, MIB],
  ['is too short', { body: new Uint8Array(699_999) }, 'throughput_collapse', 0, 699_999],
  ['breaks off', { flow: 'broken' }, 'throughput_collapse', 56, 0],
  ['is refused', { status: 403 }, 'cloudflare_blocked', 0, 0],
  ['does not resolve', { transport: 'dns' }, 'cloudflare_blocked', 6, 0],
  ['is reset', { transport: 'reset' }, 'cloudflare_blocked', 7, 0],
])('the download %s', async (_, fault, failmode, exitCode, bytesReceived) => {
  service.faults.set(SPEED_TEST_HOST, fault);
  expect(await probeAxisBTunnelThroughput(NODE)).toMatchObject({ failmode, exitCode, bytesReceived });
  // Comparing with a list of one also proves that the download fired its marker exactly once.
  expect(fired('sprint31-tunnel-throughput-window')).toMatchObject([{ failmode, exit_code: exitCode, ...NODE }]);
});

// A stall before the head leaves the download without a status, hence blocked; a stall in the body
// leaves it a good status with 0 bytes, hence collapse.
test.each([
  ['head', { failmode: 'timeout_body', exitCode: 28 }, 'cloudflare_blocked', 'timeout'],
  ['body', { httpCode: 206, bodyReadPath: 'aborted', exitCode: 56 }, 'throughput_collapse', 'timeout_body'],
] as const)('video, download and player stall in the %s', async (where, video, failmode, unavailableKind) => {
  const url = service.state.signedUrls.sign(EDGE);
  // The three probes start together, so that one stall serves them all.
  const results = await outwaitStall(service, where, 15_000, () =>
    Promise.all([
      probeOneVideoplaybackUrl({ url, urlSource: 'bo_published' }, RUN),
      probeAxisBTunnelThroughput(NODE),
      probeInnerTubePlayer(),
    ]),
  );
  expect(results).toMatchObject([video, { failmode }, { unavailableKind }]);
});
