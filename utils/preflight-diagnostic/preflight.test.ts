import { joinLocalService } from '@/tests/fixtures/local-service';
import { playService, type PlayedService } from '@/tests/fixtures/played-service';
import { currentWay } from '@/tests/platform/simulated-engine';
import type { Fault } from '@/tools/service/faults';
import { logApp } from '@/utils/logger';
import { matchActiveProbe } from '@/utils/probe-flight-registry';
import { subscribeDiagnosticEvent } from '@/utils/diagnostics/events';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { provideEngine, type TunnelEngine } from '@/utils/tunnel/engine';
import * as preflight from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/tests/platform/simulated-engine', () => ({ currentWay: jest.fn() }));

const VIDEO_SITE = 'https://www.youtube.com';
const GOOGLE = ['142.250.198.78', 'www.google.com', 'dns.google'];
const TUNNEL = { leg: 'trojan', nodeAddress: '203.0.113.12', carries: true };

const stillBroken = jest.fn();
subscribeDiagnosticEvent('youtube_still_broken', stillBroken);

const logged = (tag: string) => jest.mocked(logApp).mock.calls.find(([, line]) => line.startsWith(tag))?.[1];

function run(phase: preflight.PreflightPhase) {
  jest.mocked(currentWay).mockReturnValue(phase === 'post-vpn' ? TUNNEL : null);
  return preflight.runPreflightDiagnostic(phase);
}

beforeEach(() => jest.clearAllMocks());

describe('over real sockets', () => {
  let service: Awaited<ReturnType<typeof joinLocalService>>;
  beforeEach(async () => void (service = await joinLocalService()));
  afterEach(() => service.close());

  const compare = async () => preflight.logDiagnosticDiff(await run('pre-vpn'), await run('post-vpn'));

  function filterDirectRequests(): void {
    for (const host of [...GOOGLE, VIDEO_SITE]) service.faults.set(host, { transport: 'reset', way: 'direct' });
    service.faults.set('youtube.com', { transport: 'dns', way: 'direct' });
  }

  test('a tunnel mends a filtered network', async () => {
    filterDirectRequests();
    expect((await compare()).diff).toEqual({
      dns_cf_doh: 'unchanged_ok',
      dns_google_doh: 'FIXED_BY_VPN',
      dns_system_youtube: 'FIXED_BY_VPN',
      tcp_google_443: 'FIXED_BY_VPN',
      tls_youtube: 'FIXED_BY_VPN',
    });
    expect(stillBroken).not.toHaveBeenCalled();
  });

  test('a video site that is blocked both ways is announced once, if the tunnel mended anything', async () => {
    service.faults.set(VIDEO_SITE, { transport: 'refused' });
    const { states, shouldBannerYoutubeBroken } = await compare();
    expect([states.tls_youtube, shouldBannerYoutubeBroken]).toEqual(['STILL_BROKEN', false]);
    filterDirectRequests();
    const errorKind = 'Failed to connect to www.youtube.com';
    expect(await compare()).toMatchObject({
      diff: { tls_youtube: `STILL_BROKEN(${errorKind})` },
      postErrorKinds: { tls_youtube: errorKind },
      shouldBannerYoutubeBroken: true,
    });
    expect(stillBroken.mock.calls).toEqual([[{ source: 'preflight-diagnostic-diff', errorKind }]]);
  });

  test('a tunnel breaks what worked', async () => {
    service.faults.set(VIDEO_SITE, { status: 503, way: 'tunnel' });
    expect((await compare()).diff.tls_youtube).toBe('BROKEN_BY_VPN(unknown)');
    expect(preflight.logDiagnosticDiff({}, await run('post-vpn')).states.tls_youtube).toBe('missing');
  });
});

describe('on a fake clock', () => {
  let service: PlayedService;
  beforeEach(() => {
    jest.useFakeTimers();
    service = playService();
  });
  afterEach(() => jest.useRealTimers());

  async function finish<T>(work: Promise<T>): Promise<T> {
    await jest.runAllTimersAsync();
    return work;
  }

  test('whoever starts a run goes on before anything is sent', async () => {
    const running = run('pre-vpn');
    await Promise.resolve();
    expect(service.requests).toEqual([]);
    await finish(running);
  });

  test('a run is told in five lines', async () => {
    service.faults.set('outside', { delayMs: 20 });
    service.faults.set(VIDEO_SITE, { delayMs: 30, body: '搜尋影片 YouTube', flow: { trickleMs: 50 } });
    service.faults.set('www.google.com', { delayMs: 30, flow: 'broken' });
    service.faults.set('POST /cdn-cgi/trace', { transport: 'reset', when: ({ bytes }) => bytes.length > 1_400 });
    // The request of size 0 asks first, then come the five round trips.
    const trace = 'GET /cdn-cgi/trace';
    service.faults.set(trace, { delayMs: 41, times: 3 });
    service.faults.set(trace, { transport: 'refused', when: () => service.received(trace).length === 6 });
    service.hosts.resolvers.forge('www.google.com', ['31.13.1.1'], 'dns.google');
    await finish(run('pre-vpn'));

    const tags = ['[PreflightDiagnostic]', '[TlsTiming]', '[PathMTU]', '[TcpInfo]', '[DnsPoisonDetect]'];
    expect(tags.map(logged)).toEqual([
      '[PreflightDiagnostic] phase=pre-vpn | dns_cf_doh:ok(20ms) | dns_google_doh:ok(20ms) | dns_system:ok(50ms)' +
        ' | tcp_google:ok(20ms) | tls_youtube:ok(30ms)',
      '[TlsTiming] youtube ok=true first_byte=30ms total=80ms bytes=12 err=-' +
        ' | google ok=false first_byte=30ms total=30ms bytes=0 err=the connection broke off inside the body',
      expect.stringMatching(/^\[PathMTU] threshold=4000 \| results=\[{"size":0,"ok":true,"latency_ms":41}/),
      '[TcpInfo] cf rtt=31ms jitter=21ms samples=[41,41,20,20,-1]',
      '[DnsPoisonDetect] phase=pre-vpn carrierSlug=- systemIp=31.13.1.1 doHIp=142.250.72.196 controlIp=104.16.132.229' +
        ' verdict=cnGfwPoison cidr=31.13.0.0/16 note=- latencyMs=20',
    ]);
    expect(service.received(`${VIDEO_SITE}/`)[0]?.header('user-agent')).toContain('Android');
  });

  test.each<[string, Fault, object]>([
    ['1.1.1.1', { body: { Answer: [{ type: 5, data: 'a.' }] } }, { dns_cf_doh: { ok: false, detail: 'HTTP 200' } }],
    ['dns.google', { body: '<html>' }, { dns_google_doh: { ok: false, errorKind: expect.stringContaining('JSON') } }],
    ['youtube.com', { transport: 'reset' }, { dns_system_youtube: { ok: true, detail: 'dns_ok_but_transport_fail' } }],
    ['youtube.com', { transport: 'dns' }, { dns_system_youtube: { ok: false, errorKind: 'dns_resolve_fail' } }],
    [VIDEO_SITE, { status: 404 }, { tls_youtube: { ok: true, detail: 'HTTP 404' }, tls_timing_youtube: { ok: false } }],
    [
      VIDEO_SITE,
      { flow: 'stalled' },
      { tls_youtube: { ok: true }, tls_timing_youtube: { error: 'aborted-30s-timeout' } },
    ],
  ])('%s with %j', async (host, fault, expected) => {
    service.faults.set(host, fault);
    expect(await finish(run('pre-vpn'))).toMatchObject(expected);
  });

  test('with every host stalling a run outlives its tunnel, ends after ten seconds and leaves nothing', async () => {
    service.faults.set('outside', { transport: 'stall' });
    const ended = jest.fn();
    void run('post-vpn').then(ended);
    cancelVpnProbes();
    await jest.advanceTimersByTimeAsync(9_999);
    expect(ended).not.toHaveBeenCalled();
    expect(matchActiveProbe({ host: null, ip: '142.250.198.78' })).toBe('preflight.tcp_google_443');
    await jest.advanceTimersByTimeAsync(1);

    expect(ended.mock.lastCall?.[0]).toMatchObject({
      dns_cf_doh: { ok: false, latencyMs: 3_000 },
      dns_system_youtube: { ok: true, detail: 'dns_ok_but_transport_fail' },
      tcp_google_443: { ok: false, latencyMs: 3_000 },
      tls_youtube: { ok: false, errorKind: 'aborted-30s-timeout' },
      tcp_rtt_cf: { ok: false, samples: [-1, -1, -1, -1, -1] },
      dns_poison_detect: { verdict: 'ambiguous', note: 'control_doh_unreachable' },
    });
    expect(service.aborted('outside')).toHaveLength(service.received('outside').length);
    expect(jest.getTimerCount()).toBe(0);
    await jest.advanceTimersByTimeAsync(10_001);
    expect(matchActiveProbe({ host: null, ip: '142.250.198.78' })).toBeNull();
  });

  test('the watcher hears whether names resolve, through a tunnel only', async () => {
    const observeDnsResolveOutcome = jest.fn();
    preflight.provideDnsDeathWatcher({ observeDnsResolveOutcome });
    for (const transport of ['dns', 'refused'] as const) {
      service.faults.set('youtube.com', { transport });
      await finish(run('pre-vpn'));
      await finish(run('post-vpn'));
    }
    expect(observeDnsResolveOutcome.mock.calls).toEqual([[false], [true]]);
  });

  test('the page probe takes any status for an answer', async () => {
    expect(await preflight.probeInTunnelDomainResolve()).toEqual({ ok: true, httpCode: 204 });
    service.faults.set('outside', { transport: 'stall' });
    expect(await finish(preflight.probeInTunnelDomainResolve())).toEqual({ ok: false, httpCode: null });
  });

  test.each<[string, ((ms: number) => number) | null, object]>([
    ['a full pool', () => 3, { poolSize: 3, waitedMs: 10_000 }],
    ['one that fills late', (ms) => (ms > 12_200 ? 2 : 1), { poolSize: 2, waitedMs: 12_500 }],
    ['one leg', () => 1, { poolSize: 1, waitedMs: 20_000 }],
    ['no engine', null, { poolSize: 0, waitedMs: 20_000 }],
  ])('the wait for %s', async (_, sizeAt, expected) => {
    const startedAt = Date.now();
    provideEngine(sizeAt && ({ getUrltestPoolSize: () => sizeAt(Date.now() - startedAt) } as TunnelEngine));
    expect(await finish(preflight.waitForUrltestConvergence())).toEqual(expected);
  });
});
