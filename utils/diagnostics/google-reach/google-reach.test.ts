/*
 * Runs the Google reach check against scripted hosts on a fake clock, and checks what it reports,
 * which failures it charges to the selected outbound and when that leads to a ban. The logger and
 * the reporters are mocked, while the ban list, the address registry and the diagnostic events are
 * used through their own functions. Each test changes the shared host scripts, starts a run and
 * moves the clock forward. State that outlives a run is reset before each test.
 */
import { GOOGLE_SEARCH_PAGE, GOOGLE_VIDEO_PAGE } from '@/settings/google-reach';
import { GOOGLE_DOH_ENDPOINT } from '@/settings/resolvers';
import { serveHosts, type HostScript } from '@/tests/fixtures/hosts';
import { playService } from '@/tests/fixtures/played-service';
import { facts, resetFacts } from '@/tests/platform/app-info';
import { native } from '@/tests/platform/native-modules';
import { reportConnectivity, reportExperiment } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';
import { getBanListSnapshot, recordOutboundFailure, resetOnNetworkChange } from '@/utils/outbound-ban-list';
import { reportPoolHealthBotChallengeDetected } from '@/utils/pool-health';
import { getProbeResolution, resetProbeResolutionMap } from '@/utils/probe-flight-registry';
import { subscribeDiagnosticEvent } from '@/utils/diagnostics/events';
import { getVpnProbeScope } from '@/utils/probes/scope';
import { reconnectManager } from '@/utils/reconnect-manager';
import { provideEngine, type TunnelEngine } from '@/utils/tunnel/engine';
import { probeGoogleReachability, probeGoogleReachHttpOnce } from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/utils/connectivity-reporter', () => ({ reportConnectivity: jest.fn(), reportExperiment: jest.fn() }));
jest.mock('@/utils/pool-health', () => ({ reportPoolHealthBotChallengeDetected: jest.fn() }));

const hostOf = (url: string) => new URL(url).host;
const RESOLVER = hostOf(GOOGLE_DOH_ENDPOINT);
const [SEARCH, VIDEO] = [hostOf(GOOGLE_SEARCH_PAGE.url), hostOf(GOOGLE_VIDEO_PAGE.url)];
const REAL = '<title>YouTube</title>';
const CAPTCHA = "We're sorry, but your computer or network may be sending automated queries";
/**
 * The retry-after header is what the table below expects to be told as rate_limit, in contrast to
 * a plain 503.
 */
const LIMITED = { status: 503, headers: { 'retry-after': '9' } };
const BAN_MS = 1_800_000;

let hosts: Record<string, HostScript>;
/**
 * The outbound that the fake engine names as selected. Failures are charged to this one, not to
 * the 'vless' passed to the run; null means that none is selected.
 */
let selected: string | null;

const reportChallenge = jest.mocked(reportPoolHealthBotChallengeDetected);
/**
 * An outbound without a record counts as zero failures.
 */
const failCount = () => getBanListSnapshot()['vless-fb']?.failCount ?? 0;

async function run(): Promise<void> {
  probeGoogleReachability(7, 'vless');
  // Covers the five-second wait before the reports and the five-second limit on a page. The async
  // form lets promises settle between timers.
  await jest.advanceTimersByTimeAsync(20_000);
}

/**
 * Finds the data of the first log call whose message contains the text, or undefined if there is
 * none.
 */
const logged = (text: string) => jest.mocked(logApp).mock.calls.find(([, message]) => message.includes(text))?.[2];
const experiments = () =>
  jest.mocked(reportExperiment).mock.calls.map(([{ variant, outcome }]) => `${variant} ${outcome}`);

beforeEach(async () => {
  jest.useFakeTimers();
  jest.clearAllMocks();
  resetFacts();
  resetProbeResolutionMap();
  // The same object is handed to serveHosts below, so a test must add scripts to it; assigning a
  // new object would leave the served one empty.
  hosts = {};
  selected = 'vless-fb';
  // Failures add up across runs, so without this reset a test would start with the count of the
  // one before.
  await resetOnNetworkChange();
  serveHosts(hosts);
  // The getter reads the variable at each call, so a test can still change the selection after
  // this setup.
  provideEngine({ getSelectedSubOutbound: () => selected } as TunnelEngine);
});
afterEach(() => jest.useRealTimers());

test('a node that is none gets no run', () => {
  for (const nodeId of [0, -999, NaN]) probeGoogleReachability(nodeId, 'vless');
  // A run that was accepted would be waiting on the fake clock, so no pending timer shows that
  // none of these ids began one.
  expect(jest.getTimerCount()).toBe(0);
});

test('all is reached on the local service, left alone', async () => {
  playService();
  // Started before the run but awaited after it, so the clock has moved by the time its answer is
  // needed.
  const gate = probeGoogleReachHttpOnce(getVpnProbeScope(), 5_000);
  await run();
  expect((await gate).ok).toBe(true);
  // The three are the DNS lookup, the search page and the video page.
  expect(experiments().filter((one) => one.endsWith('success'))).toHaveLength(3);
  expect(getProbeResolution('googlevideo.com')).toBe('google_cidr');
});

test('past a tunnel that has ended nothing is asked, and no outbound is charged', async () => {
  const seen = serveHosts(hosts);
  // The tunnel is already down when the first run begins, so not even the resolver may be asked.
  native.box = { getNativeVpnAliveState: async () => ({ isRunning: false }) };
  await run();
  expect(seen).toEqual([]);
  // The state depends on the requests seen: the tunnel is up until the first one and down from
  // then on, which ends it in the middle of the run.
  native.box = { getNativeVpnAliveState: async () => ({ isRunning: seen.length === 0, isConnected: seen.length === 0 }) };
  await run();
  native.box = null;
  // The resolver may have been asked before the end was noticed, so it is left out; neither page
  // may follow, and the failure count must stay at zero.
  expect([seen.filter(({ host }) => host !== RESOLVER), failCount()]).toEqual([[], 0]);
});

// The device name goes into the experiment's variant in lower case. Forty letters are cut to 32,
// and a missing name gives the fixed ending shown.
test.each([
  ['Galaxy SM-F946B', 'samsung-fold-galaxy sm-f946b'],
  ['x'.repeat(40), `android-${'x'.repeat(32)}`],
  [null, 'android-T1'],
])('five seconds later, a phone called %s reports each answer, with or without an outbound', async (name, kind) => {
  facts['deviceName'] = name;
  selected = null;
  // One earlier failure makes both a charge and a clearing visible at the end.
  await recordOutboundFailure('vless-fb');
  // Only the last entry is a dotted IPv4 address. The alias and the IPv6 text come first to show
  // that they are passed over.
  const Answer = [{ type: 5, data: 'alias.test.' }, { type: 1, data: '::1' }, { type: 1, data: '31.13.1.1' }];
  // The capitals check that the search marker ignores case. The video host gets no script, which
  // is why its experiment is expected to fail.
  Object.assign(hosts, { [RESOLVER]: { body: { Answer } }, [SEARCH]: { body: '<a href="//GOOGLE.com/">' } });
  probeGoogleReachability(7, 'vless');
  // Stops one millisecond short of the wait, so the next step pins the reports to exactly five
  // seconds.
  await jest.advanceTimersByTimeAsync(4_999);
  expect(experiments()).toEqual([]);
  await jest.advanceTimersByTimeAsync(1);
  expect(experiments()).toEqual([
    `dns-google_${kind} success`,
    `http-google_${kind} success`,
    `http-youtube_${kind} fail`,
  ]);
  expect(getProbeResolution('m.youtube.com')).toBe('poison_known');
  // With no outbound selected the earlier failure is neither added to nor cleared, although the
  // search page was reached.
  expect(failCount()).toBe(1);
});

// The numbers sit on the limits. The late marker begins just past the 16,384 characters searched,
// and 4,999 spaces are one short of the drift length. A delay of 3,000 ms and a body of 2,001 ms
// make 5,001, one over the limit for the whole request. The stalled 503 keeps its status because
// the head came in time. The reset message has 70 characters and is cut to 64.
test.each<[string, HostScript, string | null, boolean, string | null]>([
  // The video page beside a search page out of reach; its error; whether the outbound is charged; the challenge.
  ['real', { body: REAL }, null, false, null],
  ['marked too late', { body: ' '.repeat(16_384) + REAL }, 'degraded_marker_drift', false, null],
  ['short and strange', { body: ' '.repeat(4_999) }, 'marker_not_found', true, null],
  ['a captcha', { body: CAPTCHA }, 'marker_not_found', true, 'captcha'],
  ['a long captcha', { body: CAPTCHA.padEnd(5_000) }, 'degraded_marker_drift', false, 'captcha'],
  ['refused with a captcha', { status: 503, body: CAPTCHA }, 'http_503', true, 'captcha'],
  ['barred in the region', { body: 'This video is not available in your country' }, 'marker_not_found', false, null],
  ['limited, and stalling', { ...LIMITED, bodyDelayMs: 6_000 }, 'http_503', false, 'rate_limit'],
  ['too slow in all', { body: REAL, delayMs: 3_000, bodyDelayMs: 2_001 }, 'aborted-5s-timeout', true, null],
  ['reset', { fails: 'Connection reset'.padEnd(70, '.') }, 'Connection reset'.padEnd(64, '.'), true, null],
])('a page that is %s', async (_, script, errorKind, isCharged, challengeType) => {
  hosts[VIDEO] = script;
  await recordOutboundFailure('vless-fb');
  await run();
  expect(logged('HTTP youtube.com (body-verify)')).toMatchObject({ ok: errorKind === null, errorKind });
  // The count starts at one, so a charge makes it two. Zero means that the run cleared the earlier
  // failure and did not merely leave it alone.
  expect(failCount()).toBe(isCharged ? 2 : 0);
  const challenge = { nodeId: 7, pool: 'google-egress', target: 'youtube.com', challengeType };
  // The array must match in length too, so this also proves that no more than one challenge was
  // reported, or none at all.
  expect(reportChallenge.mock.calls).toMatchObject(challengeType ? [[challenge]] : []);
});

test("the third failure bans the outbound and is made known once, though a challenge's report fails", async () => {
  const announced = jest.fn();
  const reevaluate = jest.spyOn(reconnectManager, 'requestUrltestReevaluate');
  const leave = subscribeDiagnosticEvent('youtube_still_broken', announced);
  // This short page lacks the marker and the search host has no script, so each run adds one
  // failure.
  hosts[VIDEO] = { body: CAPTCHA };
  await run();
  await run();
  expect(reportConnectivity).not.toHaveBeenCalled();
  // Throws only in the third run, the one that must bring the ban, to prove that a broken report
  // does not stop the charge.
  reportChallenge.mockImplementationOnce(() => {
    throw new Error('broken');
  });
  await run();
  // A fourth failure, after the ban, must not make it known again; the single calls expected below
  // depend on this run.
  await run();
  leave();
  const errorCode = 'consecutive_google_reach_fail:3';
  // Matched in part: the fields named here must agree, and the outer array allows exactly one
  // call.
  expect(jest.mocked(reportConnectivity).mock.calls).toMatchObject([
    [{ eventType: 'outbound_ban', fromOutbound: 'vless-fb', errorCode, latencyMs: BAN_MS }],
  ]);
  expect(announced.mock.calls).toEqual([
    [{ source: 'outbound-ban-list', outboundTag: 'vless-fb', consecutiveFails: 3, nodeId: 7 }],
  ]);
  expect(reevaluate.mock.calls).toEqual([['outbound_banned']]);
});
