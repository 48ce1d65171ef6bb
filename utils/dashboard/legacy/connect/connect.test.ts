import { FIRST_ROW, FIRST_VLESS_ROW, logged, MINUTE, openPlainDashboard, pass } from '@/tests/fixtures/plain-dashboard';
import type { PlainDashboard } from '@/tests/fixtures/plain-dashboard';
import type { NativeFault } from '@/platform/simulated/native-error';
import { fired } from '@/tests/fixtures/fired-markers';
import { makeJwt } from '@/tests/fixtures/jwt';
import { denied, deviceLimit, REFUSALS, ROUTES } from '@/tools/service/plain';
import { auth } from '@/utils/account/auth';
import * as pushRegistration from '@/utils/account/push-registration';
import { userInfoManager } from '@/utils/account/user-info';
import { sleep } from '@/utils/common/clock';
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { reportLogs } from '@/utils/logs/report';
import { MERGED_VLESS_ID } from '@/utils/nodes/rows';
import { setGlobalPromptManager } from '@/utils/notices/prompt';
import { setGlobalToastManager } from '@/utils/notices/toast';
import { runIsolatedDiagnosticTest } from '@/utils/diagnostics/isolated-test';
import * as validation from '@/utils/diagnostics/validation';
import { reconnectManager } from '@/utils/reconnect-manager';
import { vedo } from '@/utils/tunnel/engine';
import { closeForQuota } from '../../plan/teardown';

jest.mock('@/utils/account/push-registration', () => ({
  __esModule: true,
  ...jest.requireActual('@/utils/account/push-registration'),
}));
jest.mock('@/utils/connectivity-reporter');
jest.mock('@/utils/diagnostics/validation', () => ({ __esModule: true, ...jest.requireActual('@/utils/diagnostics/validation') }));

const FAILED = 'VPN 連線失敗，請稍後重試或切換節點';
const NO_TRAFFIC = { fails: { message: '無法透過 VPN 連線' } };

let screen: PlainDashboard;

const open = async (...circumstances: Parameters<typeof openPlainDashboard>) =>
  (screen = await openPlainDashboard(...circumstances));
const events = () =>
  jest
    .mocked(reportConnectivity)
    .mock.calls.flatMap(([event]) => (/^(connect|fallback)_/.test(event.eventType) ? [event] : []));
const reported = () => jest.mocked(reportLogs).mock.calls.flatMap(([, details]) => details?.vpnStatus ?? []);
const stop = () => Promise.all([screen.actions.close.handleStop(), pass(1_000)]);

/** As after a start from the cache. */
function forgetAddresses({ store }: PlainDashboard): void {
  store.set({ ipList: store.get().ipList.map((row) => ({ ...row, ip: '', port: 0, config: '' })) });
}

afterEach(async () => {
  await screen.leave();
  setGlobalPromptManager(null);
  setGlobalToastManager(null);
  jest.restoreAllMocks();
});

describe('a connect', () => {
  test.each([
    ['the nearest row', undefined, 204, 'sk6'],
    ['a picked row, however far', 203, 203, 'sk6'],
    ['the merged entry', MERGED_VLESS_ID, MERGED_VLESS_ID, 'vless'],
  ])('to %s is supervised and keeps its heartbeat until the stop', async (_, picked, regionId, protocol) => {
    const { inputs, plain, user } = await open();
    const latencyMap = { 203: { latency: 90, measuring: false }, 204: { latency: 20, measuring: false } };
    screen.hear({ latencies: { ...inputs.get().latencies, latencyMap } });
    await screen.connect(picked);
    screen.expectUpOn(regionId);
    expect(events()).toEqual([{ nodeId: screen.presentOn()[0], eventType: 'connect_success', protocol }]);
    expect([screen.asked(ROUTES.heartbeat), screen.toasts]).toEqual([1, []]);

    await pass(5 * MINUTE);
    expect(screen.store.get().softValidationState).toBe('verified');
    expect(plain.presence.find(user, screen.deviceId)?.trafficBytes).toBeGreaterThan(0);
    await stop();
    screen.expectDown();
  });

  test('gives the supervisor what the plan allows, while all VLESS rows carry Google', async () => {
    const { plain, user } = await open({ user: 'basic' });
    const workers = [211, 212].map((id) => plain.nodes.withId(id));
    const rows = workers.map(({ config, ...row }) => ({ ...row, config: JSON.stringify(config), createdAt: '', updatedAt: '' }));
    screen.store.set({ ipList: [...screen.store.get().ipList.filter(({ nodeType }) => nodeType === 'sk6'), ...rows] });
    const [start, setContext] = [jest.spyOn(reconnectManager, 'start'), jest.spyOn(vedo(), 'setStaleTicketContext')];
    await screen.connect(204);
    const { ip, port } = plain.nodes.withId(204);
    const vlessWorkers = workers.map((worker) => ({ ip: worker.ip }));
    expect(setContext.mock.lastCall).toMatchObject([{ userId: user.id, nodeId: 204, lineIP: ip, vlessWorkers }]);
    expect(start.mock.lastCall?.[0]).toMatchObject({
      userId: user.id,
      connectionMode: 'sk6',
      expectedExitIps: [ip],
      profileSessionExpiresAt: expect.any(Number),
      rotationPolicy: { minMinutes: 15 },
      coldStartProbeTarget: { serverIp: ip, serverPort: port },
      buildParams: { lineIP: ip, vlessWorkers: null },
    });
  });

  test('knows the user although his token names him by a text', async () => {
    const { user } = await open();
    const setContext = jest.spyOn(vedo(), 'setStaleTicketContext');
    screen.hear({ token: makeJwt({ sub: '0b0e7c3a' }) });
    await screen.connect();
    screen.expectUpOn(FIRST_ROW);
    expect(setContext.mock.lastCall).toMatchObject([{ userId: user.id }]);
  });

  test('keeps its tunnel when the check of its traffic breaks down', async () => {
    const { store } = await open();
    jest.spyOn(validation, 'validateVpnDataPlaneSoft').mockRejectedValue(new Error('no answer'));
    await screen.connect();
    screen.expectUpOn(FIRST_ROW);
    expect(store.get().softValidationState).toBe('unverified');
  });

  test('from kept rows asks for fresh ones, and takes another row when its own has gone', async () => {
    const { plain, store } = await open();
    forgetAddresses(screen);
    plain.nodes.list.splice(plain.nodes.list.indexOf(plain.nodes.withId(203)), 1);
    await screen.connect(203);
    screen.expectUpOn(FIRST_ROW);
    expect(store.get().selectedRegion).toBe(FIRST_ROW);
  });
});

describe('a refusal is told once and reported to nobody', () => {
  function pickForbiddenPool({ store, inputs, hear }: PlainDashboard): void {
    hear({ permissions: { ...inputs.get().permissions, canAccessVless: false } });
    store.set({ selectedRegion: MERGED_VLESS_ID });
  }
  function loseRows({ plain }: PlainDashboard): void {
    forgetAddresses(screen);
    plain.nodes.list.length = 0;
  }

  test.each<[string, (screen: PlainDashboard) => unknown, string]>([
    ['no sign-in', ({ hear }) => hear({ token: null }), '未获取登录信息，请重新登录'],
    ['a plan without VLESS', pickForbiddenPool, '当前方案不支持此节点，请联系管理员'],
    ['only kept rows', loseRows, '未选择有效的 VPN 线路'],
  ])('%s', async (_, arrange, toast) => {
    arrange(await open());
    await screen.connect(undefined, MINUTE);
    expect([screen.toasts.at(-1), screen.asked(ROUTES.ticket), reported()]).toEqual([toast, 0, []]);
    screen.expectDown();
  });

  test('a sign-out that is under way', async () => {
    await open();
    jest.spyOn(pushRegistration, 'removePushToken').mockReturnValueOnce(sleep(5_000));
    await Promise.all([auth.signOut(), pass(1_000).then(() => screen.connect(undefined, MINUTE))]);
    screen.expectDown();
    expect([screen.toasts, screen.asked(ROUTES.ticket)]).toEqual([['VPN 操作进行中，请稍候'], 0]);
  });

  test('too many devices', async () => {
    const { plain, user, store } = await open();
    plain.presence.fill(user);
    await screen.connect();
    const activeDevices = plain.presence.all().map(({ deviceId }) => ({ deviceId }));
    expect(store.get()).toMatchObject({ kickModalVisible: true, maxDevices: 2, activeDevices });
    expect([screen.toasts, reported()]).toEqual([[], []]);
    screen.expectDown();
  });

  test('a denied ticket', async () => {
    const { service } = await open();
    const alerts: object[] = [];
    setGlobalPromptManager(({ request, settle }) => void (alerts.push(request), settle({ actionKey: 'confirm', checkboxChecked: false })));
    service.faults.set(ROUTES.ticket, denied('TIER_EXPIRED', {}, ' 方案已到期 '));
    await screen.connect();
    expect(alerts).toMatchObject([{ title: '連線被拒絕', message: '方案已到期', iconName: 'shield' }]);
    expect([screen.toasts, reported()]).toEqual([[], []]);
    screen.expectDown();
  });
});

describe('a failure gives the place back and is told', () => {
  function beUnknown({ hear }: PlainDashboard): void {
    jest.spyOn(userInfoManager, 'getUserId').mockResolvedValue(null);
    hear({ token: makeJwt({}) });
  }
  const failOpen = (fails: NativeFault) => () => screen.engine.play('boxOpen', { fails });
  const noConsent = { errorReason: 'vpn_consent_required' };

  test.each<[string, (screen: PlainDashboard) => unknown, unknown[], number]>([
    ['library', ({ engine }) => engine.play('libInitialize', { fails: 'x' }), ['VPN 初始化失敗：VEdo Android初始化失败', FAILED], 0],
    ['consent, with the screen not ready', ({ engine }) => engine.consent('activity_unavailable'), ['画面尚未就绪，请稍候再点一次连接'], 0],
    ['user id', beUnknown, [FAILED], 0],
    ['ticket', ({ service }) => service.faults.set(ROUTES.ticket, { status: 500 }), [FAILED], 3],
    ['allowance', ({ service }) => service.faults.set(ROUTES.ticket, REFUSALS.quotaExceeded), ['今日流量已用完'], 1],
    ['build', ({ engine }) => engine.play('buildEngineProfile', { fails: 'x' }), [FAILED], 1],
    ['load', ({ engine }) => engine.play('setProfile', { fails: 'sing_box_parse_config_error' }), [FAILED], 1],
    ['open, half done', ({ engine }) => engine.play('boxOpen', { works: true, fails: 'sing_box_dial_error' }), [FAILED], 1],
    ['consent', failOpen(noConsent), ['請在系統對話框授權 VPN 後再重試連線'], 1],
    ['consent, held back', failOpen({ ...noConsent, consentConfirmed: false }), ['系統暫時拒絕啟動 VPN，請回到前景後手動重試'], 1],
  ])('of the %s', async (_, arrange, toasts, tickets) => {
    arrange(await open());
    await screen.connect(undefined, MINUTE);
    expect([screen.toasts, screen.asked(ROUTES.ticket)]).toEqual([toasts, tickets]);
    expect(reported().filter((status) => status.startsWith('start_failed:android:'))).toHaveLength(1);
    screen.expectDown();
  });

  test("of the phone's system by a banner, which the next connect takes away", async () => {
    const { engine, store } = await open();
    const errorReason = 'xiaomi_selfstart_required';
    engine.playNext('boxOpen', { fails: errorReason });
    await screen.connect();
    expect([store.get().vendorReject, screen.toasts]).toMatchObject([{ errorReason, sdkInt: 34 }, []]);
    expect(fired('sprint27-2.0.31-a3-vendor-reject-shown')).toEqual([store.get().vendorReject]);
    expect(events().at(-1)).toMatchObject({ nodeId: FIRST_ROW, errorCode: `vendor_reject:${errorReason}:simulated` });
    screen.expectDown();
    await screen.connect();
    expect(store.get().vendorReject).toBeNull();
  });
});

describe('a row that carries nothing', () => {
  test('gives way to the pool', async () => {
    const { engine } = await open();
    engine.playNext('boxOpen', NO_TRAFFIC);
    await screen.connect(203);
    screen.expectUpOn(MERGED_VLESS_ID);
    expect(events()).toMatchObject([
      { eventType: 'fallback_switch', fromOutbound: 'node-203', toOutbound: `node-${FIRST_VLESS_ROW}` },
      { eventType: 'connect_success', nodeId: FIRST_VLESS_ROW, protocol: 'vless' },
    ]);
    expect([screen.toasts, screen.store.get().connectedNodeName]).toEqual([[], '海外加速']);
  });

  test('is not returned to when the engine rebuilds the tunnel', async () => {
    const { engine, plain } = await open();
    engine.playNext('boxOpen', NO_TRAFFIC);
    await screen.connect(203, 30_000);
    engine.log(engine.lines.ticketExpired(1));
    await pass(20_000);
    expect(plain.tickets.issued.map(({ nodeId }) => nodeId)).toEqual([203, FIRST_VLESS_ROW, FIRST_VLESS_ROW]);
    screen.expectUpOn(MERGED_VLESS_ID);
  });

  test.each([
    ['the pool fails too', 'plain', 203, [203, FIRST_VLESS_ROW]],
    ['the plan has no pool', 'basic', 203, [203]],
    ['it is a VLESS row itself', 'plain', 212, [212]],
  ] as const)('stays a failure when %s', async (_, user, row, tickets) => {
    const { engine, plain } = await open({ user });
    engine.play('boxOpen', NO_TRAFFIC);
    await screen.connect(row);
    expect([screen.toasts, plain.tickets.issued.map(({ nodeId }) => nodeId)]).toEqual([[FAILED], tickets]);
    expect(events()).toMatchObject([{ eventType: 'connect_fail', nodeId: tickets.at(-1), errorCode: '無法透過 VPN 連線' }]);
    screen.expectDown();
  });
});

describe('an account that is gone', () => {
  const flags = { enableFreeTrial: true };

  test('ends the sign-in, and says so beyond the dashboard', async () => {
    const { service } = await open();
    const notices: string[] = [];
    setGlobalToastManager((text) => void notices.push(text));
    service.faults.set(ROUTES.ticket, REFUSALS.accountMissing);
    await screen.connect();
    expect([auth.getState().session, notices]).toEqual([null, ['账号已失效，请重新登录']]);
    screen.expectDown();
  });

  test.each([1, 2])('is replaced by a trial account at the try no. %i', async (times) => {
    const { service, plain, user } = await open({ flags });
    const setContext = jest.spyOn(vedo(), 'setStaleTicketContext');
    service.faults.set(ROUTES.ticket, { ...REFUSALS.accountMissing, times });
    await screen.connect();
    screen.expectUpOn(FIRST_ROW);
    const userId = plain.presence.all()[0]?.user.id;
    expect(userId).not.toBe(user.id);
    expect(setContext.mock.calls).toMatchObject([[{ userId }]]);
    expect(logged('重新匿名註冊後已刷新 VPN profile session')).toEqual([{ userId, resetFingerprint: times === 2 }]);
    expect(screen.toasts).toEqual([]);
  });

  test('is given up after two trial accounts', async () => {
    const { service } = await open({ flags });
    service.faults.set(ROUTES.ticket, REFUSALS.accountMissing);
    await screen.connect();
    expect([screen.asked(ROUTES.anonymous), screen.toasts]).toEqual([2, [FAILED]]);
    screen.expectDown();
  });
});

describe('a connect that is overtaken', () => {
  const SLOW = { delayMs: 5_000 };
  const slowRequest = (route: string, when?: () => boolean) =>
    screen.service.faults.set(route, { ...SLOW, after: true, when });
  const fallBack = () => screen.engine.playNext('boxOpen', NO_TRAFFIC);
  const hasTicket = () => screen.plain.tickets.issued.length > 0;
  function askAgain({ engine }: PlainDashboard): void {
    engine.playNext('boxOpen', { fails: 'vpn_consent_required' });
    engine.playNext('requireVpnPermissionWithOutcome', {}, SLOW);
  }
  const waits: [string, (screen: PlainDashboard) => unknown][] = [
    ['the library', ({ engine }) => engine.playNext('libInitialize', SLOW)],
    ['fresh rows', () => [forgetAddresses(screen), slowRequest(ROUTES.nodes)]],
    ['the ticket', () => slowRequest(ROUTES.ticket)],
    ['the build', ({ engine }) => engine.playNext('buildEngineProfile', SLOW)],
    ['the load', ({ engine }) => engine.playNext('setProfile', SLOW)],
    ['the open to begin', ({ engine }) => engine.playNext('boxOpen', SLOW)],
    ['the open to end', ({ engine }) => engine.conditions({ openMs: SLOW.delayMs })],
    ['a consent that was taken back', askAgain],
    ['the reset', ({ engine }) => engine.playNext('resetNetworkStack', SLOW)],
    ['the rollback', ({ engine }) => [fallBack(), engine.playNext('boxClose', SLOW)]],
    ["the pool's build", ({ engine }) => [fallBack(), engine.playNext('buildEngineProfile', {}, SLOW)]],
    ["the pool's ticket", () => [fallBack(), slowRequest(ROUTES.ticket, hasTicket)]],
    ["the pool's open", ({ engine }) => engine.playNext('boxOpen', NO_TRAFFIC, SLOW)],
  ];

  // The button's own stop is dropped while a connect runs; these two are not.
  describe.each<[string, () => Promise<void>]>([
    ['the end of the allowance', async () => closeForQuota(screen)],
    ['a sign-out', () => auth.signOut()],
  ])('by %s ends without a word', (_, end) => {
    test.each(waits)('while it waits for %s', async (__, arrange) => {
      arrange(await open());
      await screen.connect();
      expect(screen.store.get().running).toBe('connect');
      await Promise.all([end(), pass(20_000)]);
      screen.expectDown();
      expect([screen.toasts, screen.asked(ROUTES.heartbeat), logged('VPN 連線已取消').length]).toEqual([[], 0, 1]);
    });
  });

  test('by a sign-out while it makes a trial account asks for no further ticket', async () => {
    const { service } = await open({ flags: { enableFreeTrial: true } });
    service.faults.set(ROUTES.ticket, { ...REFUSALS.accountMissing, times: 1 });
    slowRequest(ROUTES.anonymous);
    await screen.connect();
    await Promise.all([auth.signOut(), pass(20_000)]);
    expect(screen.asked(ROUTES.ticket)).toBe(1);
    screen.expectDown();
  });
});

describe('the protocol test', () => {
  const runTest = () =>
    runIsolatedDiagnosticTest({
      protocol: 'trojan',
      nodeId: 203,
      buildBaseConfig: screen.actions.diagnose.buildDiagnosticBaseConfig,
    });

  test('keeps no place for a profile that is only looked at', async () => {
    const { actions } = await open();
    await Promise.all([actions.diagnose.buildDiagnosticBaseConfig(), pass(1_000)]);
    screen.expectDown();
  });

  test.each<[string, (screen: PlainDashboard) => unknown]>([
    ['a running tunnel', () => undefined],
    ['no tunnel', ({ service }) => service.faults.set(ROUTES.ticket, { ...deviceLimit(1, []), times: 1 })],
    ['a connect that builds', ({ engine }) => engine.playNext('buildEngineProfile', { delayMs: 3_000 })],
    ['a connect whose tunnel is up', ({ engine }) => engine.playNext('resetNetworkStack', { delayMs: 3_000 })],
  ])('takes the place of %s, and nothing opens or closes under it', async (_, arrange) => {
    const { engine, service, actions } = await open();
    arrange(screen);
    await screen.connect(203);
    service.faults.set('outside', { delayMs: 4_000 });
    const testing = runTest();
    await pass(2_000);
    await Promise.all([actions.connect.handleStart(), actions.legacy.switchRegion(202), pass(500)]);
    await actions.legacy.confirmSwitchRegion(202);
    expect(engine.state()).toMatchObject({ status: 'connected', running: { nodeName: '診斷測試' } });
    expect([screen.store.get().isVpnConnected, new Set(screen.toasts)]).toEqual([false, new Set(['VPN 操作进行中，请稍候'])]);
    await pass(MINUTE);
    expect(await testing).toMatchObject({ ok: true });
    screen.expectDown();
  });
});
