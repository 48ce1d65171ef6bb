import { LIVESTREAM_REACH_SITES_FALLBACK } from '@/settings/content-reach';
import { TELEGRAM_HOSTS, WHATSAPP_HOSTS } from '@/settings/messaging';
import { fired } from '@/tests/fixtures/fired-markers';
import { joinLocalService } from '@/tests/fixtures/local-service';
import { playService, type PlayedService } from '@/tests/fixtures/played-service';
import { outwaitStall } from '@/tests/fixtures/stalls';
import { native } from '@/tests/platform/native-modules';
import type { LocalService } from '@/tools/service';
import type { Fault } from '@/tools/service/faults';
import { logApp } from '@/utils/logger';
import { isUatBuild } from '@/utils/backend/build-flavour';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { setLivestreamReachSitesOverride } from '@/utils/routing/content-reach';
import { runLivestreamReachBatch, runTelegramReachBatch, runWhatsappChatDnsBatch, runWhatsappReachBatch } from '.';
import { probeLivestreamReachOnce } from './probe';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/utils/backend/build-flavour', () => ({ isUatBuild: jest.fn() }));

const REACH = 'sprint47-content-reach-outcome';
const SITE = { label: 'live-1', host: 'live-1.veltrane.test', expectedBlocked: false };

const logged = (text: string) => jest.mocked(logApp).mock.calls.filter(([, message]) => message.includes(text));
const titled = (title: string, before = '') => ({ body: `${before}<TITLE lang="zh">${title}</TITLE>` });

beforeEach(() => jest.resetAllMocks());

describe('one probe', () => {
  let service: LocalService;
  beforeAll(async () => {
    service = await joinLocalService();
  });
  afterAll(() => service.close());

  test.each<[string, Fault, string, object]>([
    ['a page', titled(' 直播 '), 'reached', { titleLen: 2, titleHash: 6_890_598, redirectChainClass: 'direct_200' }],
    ['a title across two pieces', titled('直播', '字'.repeat(16_380)), 'reached', { titleLen: 2, bodyLen: 4096 }],
    ['a title that is too long', titled('a'.repeat(201)), 'ambiguous', { titlePresence: 'empty', titleHash: 0 }],
    ['a challenge', titled('Verify you are Human'), 'splash_only', { titlePresence: 'antibot_splash_suspected' }],
    ['a mitigation', { body: 'wait', headers: { 'cf-mitigated': 'challenge' } }, 'splash_only', { cfMitigated: true }],
    [
      'its cookie',
      { ...titled('A'), headers: { 'set-cookie': 'DataDome=1' } },
      'splash_only',
      { datadomeChallenged: true },
    ],
    [
      'a redirect',
      { redirectTo: 'https://live-2.veltrane.test/' },
      'reached',
      { redirectChainClass: 'cdn_redirect_200' },
    ],
    ['a refusal', { status: 403, body: 'no', flow: 'stalled' }, 'ambiguous', { failmode: 'http_403', exitCode: 0 }],
    [
      'no address',
      { transport: 'dns' },
      'blocked',
      { failmode: 'dns_fail', dnsResolutionClass: 'nxdomain', exitCode: 6 },
    ],
    ['a reset', { transport: 'reset' }, 'blocked', { failmode: 'rst', tlsHandshakeClass: 'rst', exitCode: 56 }],
    [
      'a TLS failure',
      { transport: 'tls' },
      'blocked',
      { failmode: 'tls_alert', tlsHandshakeClass: 'alert', exitCode: 35 },
    ],
    ['a closed port', { transport: 'refused' }, 'blocked', { failmode: 'network_fail', exitCode: 7 }],
    ['a broken body', { flow: 'broken' }, 'blocked', { failmode: 'network_fail', httpCode: 0 }],
  ])('meets %s', async (_, fault, walledStatus, more) => {
    service.faults.set(SITE.host, { ...fault, times: 1 });
    expect(await probeLivestreamReachOnce(SITE)).toMatchObject({ walledStatus, ...more });
  });

  test.each([
    ['head', { failmode: 'timeout', walledStatus: 'blocked', httpCode: 0 }],
    ['body', { failmode: 'timeout_body', walledStatus: 'ambiguous', httpCode: 200 }],
  ] as const)('meets a stall in the %s', async (where, expected) => {
    const result = await outwaitStall(service, where, 5000, () => probeLivestreamReachOnce(SITE));
    expect(result).toMatchObject({ ...expected, exitCode: 28, elapsedMs: 5000 });
  });
});

describe('the batches', () => {
  let service: PlayedService;
  const runAll = () =>
    Promise.all([
      runLivestreamReachBatch(),
      runWhatsappReachBatch(),
      runTelegramReachBatch(),
      runWhatsappChatDnsBatch(),
    ]);

  beforeEach(() => {
    jest.useFakeTimers();
    service = playService();
    setLivestreamReachSitesOverride(null);
  });
  afterEach(() => jest.useRealTimers());

  test("one title on two livestream hosts is suspected of being a filter's", async () => {
    const sites = LIVESTREAM_REACH_SITES_FALLBACK.slice(0, 6);
    setLivestreamReachSitesOverride(sites);
    for (const { host } of sites.slice(0, 2)) service.faults.set(host, titled('提示'));
    await runLivestreamReachBatch();
    const suspect = { walled_status_observed: 'suspected_splash', walled_status_pre_template: 'reached' };
    const reached = { walled_status_observed: 'reached', template_shared_count: 1 };
    expect(fired(REACH)).toMatchObject([suspect, suspect, reached, reached, reached, reached]);
    expect(fired(REACH)[0]).not.toHaveProperty('mode_pref');
  });

  test("a test build adds the routing mode and its sites, without those sites' hosts", async () => {
    jest.mocked(isUatBuild).mockReturnValue(true);
    setLivestreamReachSitesOverride([SITE]);
    await runLivestreamReachBatch();
    expect(fired(REACH).filter(({ host }) => host)).toMatchObject([{ host: SITE.host }]);
    const mode = { mode_pref: 'global', mode_changed: 0 };
    expect(fired(REACH)[0]).toMatchObject({ label: expect.stringMatching(/^five-/), ...mode });
  });

  test("the signalling host's broken handshake is no failure of WhatsApp; another host's is", async () => {
    service.faults.set(WHATSAPP_HOSTS.signaling, { transport: 'tls' });
    await runWhatsappReachBatch();
    service.faults.set(WHATSAPP_HOSTS.media, { transport: 'tls' });
    service.faults.set(WHATSAPP_HOSTS.graphApi, { status: 400 });
    await runWhatsappReachBatch();

    expect(logged('[WhatsAppReachProbe] summary').map(([level, , counts]) => [level, counts])).toEqual([
      ['info', { pass: 3, fail: 0, total: 3, method_invalid: 1, observed_total: 4 }],
      ['warn', { pass: 2, fail: 1, total: 3, method_invalid: 1, observed_total: 4 }],
    ]);
    const last = (tag: string, label: string) => fired(tag).filter((fields) => fields['label'] === label).at(-1);
    expect(last(REACH, 'wa-graph')).toMatchObject({ http_code: 400, walled_status_observed: 'reached' });
    expect(last('sprint48-whatsapp-endpoint-outcome', 'wa-mmg')).toMatchObject({
      failure_phase: 'tls',
      probe_method_validity: 'https_probe_zero_unexpected_client_side_artifact_candidate',
      socket_attrib_source: 'native_unavailable',
      outbound_leg_tag: 'libbox_rpc_unavailable_deferred',
    });
  });

  test('a sample probes so many different sites', async () => {
    await runWhatsappReachBatch({ sampleN: 3 });
    expect(new Set(service.received('outside').map(({ host }) => host)).size).toBe(3);
  });

  test("the chat hosts are reported in the table's order, with what the engine saw", async () => {
    native.box = { getWhatsappSocketPhaseSnapshot: async () => ({ wa_dial_ip_class: 'meta', wa_phase_dns_empty: 2 }) };
    service.faults.set(WHATSAPP_HOSTS.signaling, { delayMs: 100, transport: 'dns' });
    const batch = runWhatsappChatDnsBatch();
    await jest.runAllTimersAsync();
    await batch;
    expect(fired('sprint-wa-chat-dns')).toMatchObject([
      { label: 'wa-chat-g', connect_outcome: 'dns_fail', rcode: 'nxdomain', wa_phase_dns_empty: 2 },
      { label: 'wa-chat-e', connect_outcome: 'reached', final_dial_ip_class: 'meta' },
    ]);
  });

  test('with every host stalling, four livestream sites are tried at a time for 30 s', async () => {
    setLivestreamReachSitesOverride(Array.from({ length: 40 }, (_, at) => ({ ...SITE, label: `live-${at}` })));
    service.faults.set('outside', { transport: 'stall' });
    service.faults.set(TELEGRAM_HOSTS.web, { flow: 'stalled' });
    const batches = runAll();
    await jest.advanceTimersByTimeAsync(30_000);
    expect(jest.getTimerCount()).toBe(0);
    await batches;
    expect(service.received(SITE.host)).toHaveLength(24);
    expect(fired('sprint-telegram-endpoint-outcome')).toMatchObject([
      { failmode: 'timeout', failure_phase: 'timeout', elapsed_ms: 5000 },
      { failmode: 'timeout_body', failure_phase: 'complete', exit_code: 28 },
      { failmode: 'timeout' },
    ]);
  });

  test('when the tunnel goes, each batch says so once, begins nothing more and reports what it had begun', async () => {
    service.faults.set('outside', { transport: 'stall' });
    const batches = runAll();
    await jest.advanceTimersByTimeAsync(1000);
    cancelVpnProbes();
    await batches;
    expect([service.received('outside').length, service.aborted('outside').length]).toEqual([13, 13]);
    const stops = logged('a2_scope_stop').map(([, , data]) => data);
    expect(stops).toHaveLength(4);
    expect(stops).toContainEqual({ batch: 'livestream', hosts_remaining: 14 });
    expect(fired(REACH).map(({ failmode }) => failmode)).toEqual(Array(8).fill('timeout'));
  });
});
