/*
 * Runs `probeSite` against a local service that is joined before each test and closed after it. A
 * test sets a fault for a site's URL, probes that site and compares the fields that matter. The
 * later tests also watch the service's side, to see that a request which is no longer wanted is
 * really dropped, and use a faked clock for the time limit.
 */
import { CONSENT_HOSTS } from '@/settings/content-probe';
import { joinLocalService } from '@/tests/fixtures/local-service';
import { playService } from '@/tests/fixtures/played-service';
import { outwaitStall } from '@/tests/fixtures/stalls';
import type { LocalService } from '@/tools/service';
import { getFireMarkerCount } from '@/utils/fire-marker';
import { matchActiveProbe } from '@/utils/probe-flight-registry';
import { CONTENT_PROBE_SITES, PROBE_HEADERS, PROBE_SITES, type ContentProbeSiteResult } from '@/utils/probes/records';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { probeSite } from '.';

type Fault = Parameters<LocalService['faults']['set']>[1];
type Expected = Partial<ContentProbeSiteResult>;

const { video, forum, updates, thumbnails } = PROBE_SITES;
const PAGE = `<title>YouTube</title>${'youtube '.repeat(10_000)}`;
const CONSENT_URL = `https://${CONSENT_HOSTS[0]}/m`;
const page = (body: string): Fault => ({ status: 200, body });
/**
 * Error and failmode are given separately because they differ when the reply arrived but its
 * content fell short: the failmode then stays `ok`.
 */
const failed = (error: string, failmode: string, rest?: Expected) => ({ ok: false, error, failmode, ...rest });
const wall = (loginProbeClass: string, loginProbeSubClass: string, via: Expected['loginProbeDetectedVia']) => ({
  loginProbeClass,
  loginProbeSubClass,
  loginProbeDetectedVia: via,
});

let service: LocalService;

beforeEach(async () => {
  service = await joinLocalService();
});
afterEach(async () => {
  // A test may leave the clock faked, so the real one is put back before the service closes.
  jest.useRealTimers();
  await service.close();
});

async function until(isSo: () => boolean): Promise<void> {
  // Gives the event loop a turn between looks, so the service can make progress. It has no limit
  // of its own, and it needs real timers: under a faked clock `setImmediate` would not fire by
  // itself.
  while (!isSo()) await new Promise((resolve) => setImmediate(resolve));
}

test('healthy sites pass, asked as a browser asks, and each probe is announced once', async () => {
  // The video site is added once more at the end, so two probes of the same site run at the same
  // time. `Promise.all` keeps the order of its input, which the indexes below rely on.
  const results = await Promise.all([...CONTENT_PROBE_SITES, video].map(probeSite));

  expect(results.filter((result) => !result.ok || result.playability_signal)).toEqual([]);
  // Only labels known to challenge visitors get a body sample; the video label appears twice
  // because it was probed twice.
  expect(results.filter((result) => result.body_sample_b64).map(({ label }) => label)).toEqual(
    [video, updates, PROBE_SITES.playerApi, video].map(({ label }) => label),
  );
  expect(results[1]).toMatchObject({
    redirected: false,
    loginProbeClass: 'marker_present',
    loginProbeDetectedVia: 'clean',
  });
  // A 404 passes here because the site lists it among its accepted codes.
  expect(results[6]).toMatchObject({ httpCode: 404 });
  expect(results[7]).toMatchObject({ bodyBytes: 2900, keywordHits: 0 });
  expect(service.requests(forum.url)[0]?.header('user-agent')).toBe(PROBE_HEADERS['User-Agent']);
  expect(matchActiveProbe({ host: 'www.reddit.com', ip: null })).toBe('content-plane.reddit.com');
  expect(getFireMarkerCount('sprint27-a8-probe-headers-applied')).toBe(9);
});

// Sizes of text pages are counted in characters: 8000 times two characters gives 16,000, though
// UTF-8 needs 48,000 bytes. That page is large enough and fails on keywords, while 20 words of 8
// characters make 160 and fail on size first. `PAGE` is 80,022 characters long, so a phrase after
// it lies beyond the 65,536 that are searched for challenges.
test.each<[string, Fault, Expected]>([
  ['does not resolve', { transport: 'dns' }, { ok: false, failmode: 'dns_fail', playability_signal: 'none' }],
  ['refuses', { transport: 'refused' }, { ok: false, failmode: 'connect_refused' }],
  ['resets', { transport: 'reset' }, { ok: false, failmode: 'reset' }],
  ['fails TLS', { transport: 'tls' }, { ok: false, failmode: 'tls_error' }],
  ['breaks off in the body', { flow: 'broken' }, { ok: false, failmode: 'network_failed' }],
  ['answers 404', { status: 404, body: PAGE }, failed('http_404', 'http_404', { httpCode: 404 })],
  ['answers 429', { status: 429 }, failed('http_429', 'http_429', wall('rate_limit', 'http_429', 'status'))],
  [
    'asks to come back later',
    { status: 503, headers: { 'retry-after': '120' } },
    failed('http_503', 'http_503', wall('rate_limit', 'http_503_retry', 'status')),
  ],
  [
    'redirects to consent',
    { redirectTo: CONSENT_URL },
    failed('bot_challenge_detected', 'bot_challenge_detected', {
      ...wall('bot_challenge', 'consent_redirect', 'final_url'),
      redirected: true,
      finalUrl: CONSENT_URL,
      loginProbeRedirectHost: CONSENT_HOSTS[0],
    }),
  ],
  [
    'serves a captcha',
    page(`<div class="G-reCAPTCHA">${PAGE}`),
    failed('bot_challenge_detected', 'bot_challenge_detected', {
      ...wall('captcha', 'recaptcha', 'body'),
      raw_failmode: 'ok',
      body_keywords_detected: ['recaptcha'],
    }),
  ],
  ['serves a block page', page('禁止'.repeat(8000)), failed('keyword_below_threshold', 'ok', { bodyBytes: 16_000 })],
  ['serves too little', page('youtube '.repeat(20)), failed('body_too_small', 'ok', { keywordHits: 20 })],
  ['mentions a challenge far down', page(`${PAGE} unusual traffic`), { ok: true, body_first_chunk_bytes: 65_536 }],
  // Seven letters a word: the words lie across every border at which a long page is cut.
  ['serves a long page', page('YouTube'.repeat(150_000)), { ok: true, keywordHits: 150_000 }],
])('a site that %s', async (_, fault, expected) => {
  service.faults.set(video.url, fault);
  expect(await probeSite(video)).toMatchObject(expected);
});

test('an image that is too small fails', async () => {
  service.faults.set(thumbnails.url, page('x'.repeat(1499)));
  expect(await probeSite(thumbnails)).toMatchObject(failed('body_too_small', 'ok'));
});

test('the body of a refusal is not waited for', async () => {
  // The head arrives but the body never ends, so the probe can finish quickly only if it does not
  // read the body. The wait below checks that the request was also ended at the service.
  service.faults.set(forum.url, { status: 403, body: PAGE, flow: 'stalled' });
  expect(await probeSite(forum)).toMatchObject(failed('http_403', 'http_403'));
  await until(() => service.aborted(forum.url).length > 0);
});

test('the end of the tunnel ends the request', async () => {
  service.faults.set(forum.url, { transport: 'stall' });
  const probing = probeSite(forum);
  // Cancelling only after the service has the request makes sure that a request in flight is what
  // ends. The result says `timeout` although the 15 s have not passed.
  await until(() => service.requests(forum.url).length > 0);
  cancelVpnProbes();
  expect(await probing).toMatchObject(failed('timeout', 'timeout'));
  await until(() => service.aborted(forum.url).length > 0);
});

test.each([
  ['head', failed('timeout', 'timeout'), undefined],
  ['body', failed('timeout-body', 'timeout_body'), 200],
] as const)('a site that stalls in its %s is given up after 15 s', async (where, expected, httpCode) => {
  const result = await outwaitStall(service, where, 15_000, () => probeSite(video));
  expect(result).toMatchObject({ ...expected, elapsedMs: 15_000 });
  // A stall in the head leaves no status to report; a stall in the body comes after the 200 and
  // keeps it.
  expect(result.httpCode).toBe(httpCode);
});

test('head and body share those 15 s', async () => {
  // The clock is faked before the service and the probe set any timer, so both run on it.
  jest.useFakeTimers();
  // The head takes 10 s, which leaves 5 s for the body. If the body had its own 15 s, the probe
  // would still be pending when the clock has moved on by 15 s.
  playService().faults.set(video.url, { delayMs: 10_000, flow: 'stalled' });
  const probing = probeSite(video);
  await jest.advanceTimersByTimeAsync(15_000);
  expect(await probing).toMatchObject(failed('timeout-body', 'timeout_body', { elapsedMs: 15_000 }));
});
