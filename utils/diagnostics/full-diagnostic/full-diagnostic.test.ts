/*
 * Plays the network diagnostics against a simulated service with faults set per host, under a fake
 * clock. The first tests cover the single probes and how they name a failure, then a whole run is
 * compared with its printed report. The last group drives the screen's flow through overlapping
 * runs, uploads and refused copies.
 */
import { copyText } from '@/platform/clipboard';
import { shareText } from '@/platform/share';
import { runtimeConfig } from '@/platform/simulated/box';
import { DEVELOPMENT_ROUTES } from '@/settings/development';
import { playService, type PlayedService } from '@/tests/fixtures/played-service';
import { failing } from '@/tests/platform/files';
import { native } from '@/tests/platform/native-modules';
import type { Fault } from '@/tools/service/faults';
import { logger } from '@/utils/logger';
import { showBrandedAlert } from '@/utils/notices/prompt';
import {
  buildTcpProbeTargets,
  createDiagnosticsFlow,
  formatReportAsText,
  probeGfwTarget,
  probeTcpTarget,
  resolveHostViaDoh,
  runFullDiagnostic,
} from './index';

// Replaced by bare mocks, so that a test decides whether the copy succeeds. The same goes for
// sharing, and the mocked alert records what the member would have been told.
jest.mock('@/platform/clipboard', () => ({ copyText: jest.fn() }));
jest.mock('@/platform/share', () => ({ shareText: jest.fn() }));
jest.mock('@/utils/notices/prompt', () => ({ showBrandedAlert: jest.fn() }));

/**
 * Has "tls" in it on purpose: an error message that quotes the host must not pass for a failed
 * handshake.
 */
const HOST = 'tls.veltrane.test';
/**
 * The order matters: the plain port 10137 comes first, then port 2083, which is probed over TLS.
 */
const [PLAIN, TLS] = buildTcpProbeTargets({ endpointHost: '192.0.2.37', anytlsDomain: HOST, protocols: ['trojan'] });
const SITE = { label: 'site', url: 'https://twitter.com/' };

let service: PlayedService;

/**
 * The work has been started by the caller and waits on fake timers. A minute is well beyond the
 * probe timeouts of 8 and 6 seconds, so it has settled by the time it is returned.
 */
async function finish<Value>(work: Promise<Value>): Promise<Value> {
  await jest.advanceTimersByTimeAsync(60_000);
  return work;
}

const alerts = () => jest.mocked(showBrandedAlert).mock.calls.map(([{ title }]) => title);

beforeEach(() => {
  // The fixed time appears in the printed report and decides the date under which the log is read
  // back.
  jest.useFakeTimers({ now: Date.UTC(2026, 2, 5, 9) });
  jest.clearAllMocks();
  native.box = { rc: runtimeConfig({}) };
  service = playService();
});
afterEach(() => {
  jest.useRealTimers();
  // The set is shared between tests; an operation left in it would also fail in the next one.
  failing.clear();
});

// With only the second domain given, its host takes over ports 2083 and 2087, while 443 drops out.
// Without a domain or without protocols just the plain port is left.
test.each([
  [{}, []],
  [{ anytlsDomain: 'a', shadowtlsDomain: 's' }, ['s:8443', 'a:443', 'a:2083', 'a:2087']],
  [{ shadowtlsDomain: 's' }, ['s:8443', 's:2083', 's:2087']],
  [{ anytlsDomain: 'a', protocols: undefined }, []],
])('the ports to try with %j', (given, overTls) => {
  const protocols = ['vless-reality', 'trojan', 'anytls', 'shadowtls'];
  // The row is spread last, so an explicit undefined replaces the list of protocols. That is how
  // the last row tests a missing list.
  const targets = buildTcpProbeTargets({ endpointHost: 'e', protocols, ...given });
  expect(targets.map(({ host, port }) => `${host}:${port}`)).toEqual(['e:10137', ...overTls]);
});

// The same fault is read in three ways, by a plain port, a TLS port and a site. Only the TLS port
// can speak of a failed handshake, and only the site guesses at a kind of blocking.
test.each<[Fault['transport'], string, string, string]>([
  ['stall', 'connect_timeout', 'connect_timeout', 'sni_block'],
  ['timeout', 'connect_timeout', 'connect_timeout', 'sni_block'],
  ['refused', 'connect_refused', 'connect_refused', 'connection_reset'],
  ['tls', 'network_error', 'tls_handshake_fail', 'unknown'],
  ['reset', 'network_error', 'network_error', 'tcp_rst_injection'],
  // The message names the host, and that has "tls" in it.
  ['dns', 'network_error', 'network_error', 'dns_block'],
])('"%s" is %s on a plain port, %s on a TLS port and %s at a site', async (transport, plain, tls, site) => {
  service.faults.set('outside', { transport });
  const results = await finish(Promise.all([probeTcpTarget(PLAIN!), probeTcpTarget(TLS!), probeGfwTarget(SITE)]));
  expect(results).toMatchObject([{ failureKind: plain }, { failureKind: tls, tlsHandshakeOk: false }, { inferredPattern: site }]);
  // The key must be absent, not false: no handshake was tried on a plain port.
  expect(results[0]).not.toHaveProperty('tlsHandshakeOk');
});

test('a port or a site that redirects to a host which is blocked has answered', async () => {
  // The target of the redirect stalls, so a probe that followed it would time out. Success shows
  // that the redirect itself was taken as the answer.
  const redirect = { redirectTo: 'https://blocked.test/' };
  for (const where of [`${HOST}:2083`, 'twitter.com']) service.faults.set(where, redirect);
  service.faults.set('blocked.test', { transport: 'stall' });
  const report = await finish(runFullDiagnostic({ tcpTargets: [TLS!], dnsHostnames: [], gfwTargets: [SITE] }));
  expect(report.tcpProbes).toMatchObject([{ status: 'success', tlsHandshakeOk: true }]);
  expect(formatReportAsText(report)).toContain('\n  site: OK (redirect) 0ms\n');
});

// The order of the addresses does not matter, but an empty answer against a filled one is a
// contradiction. A resolver that failed is left out of the comparison, so a single answer cannot
// be inconsistent.
test.each<[string, Fault, Fault, { inconsistencyDetected: boolean; allFailed: boolean }]>([
  ['another order', answering('1.1.1.1', '2.2.2.2'), answering('2.2.2.2', '1.1.1.1'), verdict(false, false)],
  ['an empty answer', answering(), answering('1.1.1.1'), verdict(true, false)],
  ['a single answer', { status: 503 }, answering('1.1.1.1'), verdict(false, false)],
  ['no answer', { body: '<html>' }, { flow: 'stalled', body: '{}' }, verdict(false, true)],
])('resolvers with %s', async (_, first, second, expected) => {
  service.faults.set('a.test', first);
  service.faults.set('b.test', second);
  expect(await finish(resolveHostViaDoh(HOST, ['https://a.test/q', 'https://b.test/q?ct=json']))).toMatchObject(expected);
  // This resolver's address already has a query, and the name and type must be added to it instead
  // of replacing it.
  expect(String(service.received('b.test')[0]?.query)).toBe(`ct=json&name=${HOST}&type=A`);
});

/**
 * Called without addresses it gives a valid reply with an empty list, which is something other
 * than a failed reply.
 */
function answering(...addresses: string[]): Fault {
  return { body: { Answer: addresses.map((data) => ({ type: 1, data })) } };
}

function verdict(inconsistencyDetected: boolean, allFailed: boolean) {
  return { inconsistencyDetected, allFailed };
}

test('a run tells its progress, and its text holds every finding', async () => {
  // The faults are spread over the batteries, so the report has to show a timed-out port, a
  // failing resolver with its delay of 40 ms and a blocked site.
  service.faults.set(`${HOST}:2083`, { transport: 'stall' });
  service.faults.set('one.one.one.one', { status: 503, delayMs: 40 });
  service.faults.set('google.com', { transport: 'stall' });
  // Forged for one resolver alone, so that it contradicts the other. The addresses go in
  // descending and are expected in ascending order in the text.
  service.hosts.resolvers.forge(HOST, ['31.13.1.2', '31.13.1.1'], 'dns.google');
  const told: string[] = [];
  const onProgress = (...progress: unknown[]) => void told.push(progress.join(' '));

  const options = { tcpTargets: [PLAIN!, TLS!], dnsHostnames: [HOST], appVersion: '1.2', onProgress };
  const report = await finish(runFullDiagnostic(options));

  // Each battery tells 0 before its first result, and the next one starts when the one before is
  // complete. No sites were given, so the two in the last battery are the defaults.
  expect(told).toEqual(['tcp 0 2', 'tcp 1 2', 'tcp 2 2', 'dns 0 1', 'dns 1 1', 'gfw 0 2', 'gfw 1 2', 'gfw 2 2']);
  // Compared as a whole, so a change in wording, spacing or order shows up here. The durations are
  // exact because the clock is fake: 8000 and 6000 ms are the timeouts themselves.
  expect(formatReportAsText(report)).toBe(`=== Veltrane 網路診斷報告 ===
時間: 2026-03-05T09:00:00.000Z
平台: android v1.2

--- TCP 連線測試 ---
  [sk6] SK6 direct (10137/tcp): OK 0ms
  [trojan] Trojan (2083/tcp): FAIL (connect_timeout) 8000ms
    錯誤: timeout after 8000ms

--- DNS 解析測試 ---
  tls.veltrane.test: ⚠\uFE0F 結果不一致(疑似劫持)
    https://cloudflare-dns.com/dns-query: 192.0.2.80 (0ms)
    https://dns.google/resolve: 31.13.1.1,31.13.1.2 (0ms)
    https://one.one.one.one/dns-query: HTTP 503 (40ms)

--- GFW 偵測 ---
  google.com:443 (censored): FAIL (sni_block) 6000ms
    錯誤: timeout after 6000ms
  twitter.com:443 (censored): OK (redirect) 0ms

--- 未實作 ---
  Traceroute: 需 native 介面,本版本未實作
  MTU 探測: 需 raw socket,本版本未實作

=== 報告結束 ===`);
});

describe('the screen', () => {
  async function afterRun() {
    const flow = createDiagnosticsFlow();
    // Starts two runs at once. The single request counted below proves that the second was
    // refused.
    await finish(Promise.all([flow.handleRunDiagnostic(), flow.handleRunDiagnostic()]));
    expect(service.received(`${HOST}:2083`)).toHaveLength(1);
    return flow;
  }

  test('never calls a new report uploaded because the one before has arrived', async () => {
    const flow = await afterRun();
    // Keeps the upload open for five seconds, long enough for the next run to clear the report
    // that is being sent.
    service.faults.set(DEVELOPMENT_ROUTES.n, { delayMs: 5_000 });
    const uploads = Promise.all([flow.handleUploadReport(), flow.handleUploadReport()]);
    await finish(Promise.all([uploads, flow.handleRunDiagnostic()]));
    expect(flow.store.get()).toMatchObject({ phase: 'done', upload: 'idle' });
    // Two uploads were asked for and one alert came, so the second was refused. The success is
    // still told, since that report did arrive, but the state stays idle for the new one.
    expect(alerts()).toEqual(['上傳成功']);
  });

  test('never calls a report uploaded whose lines could not be written', async () => {
    const flow = await afterRun();
    // Gives the log a line of its own before the directory can no longer be made; the upload must
    // then fail instead of leaving lines out unnoticed.
    await logger.logApp('info', 'written before the disk was full');
    failing.add('makeDirectory');
    await finish(flow.handleUploadReport());
    expect([flow.store.get().upload, alerts()]).toEqual(['failure', ['上傳失敗']]);
  });

  test('only logs a refused copy or share', async () => {
    const flow = await afterRun();
    // The two fail in different ways, one by answering false and the other by rejecting, and both
    // must end in the log without an alert.
    jest.mocked(copyText).mockResolvedValue(false);
    jest.mocked(shareText).mockRejectedValue(new Error('no sheet'));
    await Promise.all([flow.handleCopyReport(), flow.handleShareReport()]);
    // Log lines may still be waiting to be written, so they are flushed before the day's log is
    // read.
    await logger.flush();
    expect(alerts()).toEqual([]);
    const log = await finish(logger.getAppLogsByDate('2026-03-05'));
    expect(log).toContain('[Diagnostics] copy failed');
    expect(log).toContain('[Diagnostics] share failed | {"error":"no sheet"}');
  });
});
