import { storeSignIn } from '@/tests/fixtures/plain-user';
import {
  endSupervision,
  everywhere,
  pass,
  passUntil,
  reach,
  settled,
  superviseTunnel,
} from '@/tests/fixtures/supervised-tunnel';
import { changeAppState } from '@/tests/platform/app-state';
import { native } from '@/tests/platform/native-modules';
import { changeNetwork } from '@/tests/platform/network-state';
import { REFUSALS, ROUTES } from '@/tools/service/plain';
import { cacheDnsTxtDiscoveryPolicies } from '@/utils/backend/dns-discovery';
import { connectionManager } from '@/utils/connection-manager';
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';
import { reportLogs } from '@/utils/logs/report';
import { vedo } from '@/utils/tunnel/engine';
import { reconnectManager } from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn() } }));
jest.mock('@/utils/logs/report', () => ({ reportLogs: jest.fn(async () => null) }));
jest.mock('@/utils/connectivity-reporter', () => ({ reportConnectivity: jest.fn() }));

afterEach(endSupervision);

const handOver = (type = 'cellular') => changeNetwork({ type, isConnected: true });
const logged = (message: string) =>
  jest.mocked(logApp).mock.calls.flatMap(([, text, data]) => (text.includes(message) ? [data] : []));
const reported = () => jest.mocked(reportConnectivity).mock.calls.map(([event]) => event);

describe('an episode', () => {
  test('a tunnel that died is reloaded with a new ticket, and its heartbeat goes on', async () => {
    const world = await superviseTunnel();
    const load = jest.spyOn(vedo(), 'setProfile');
    world.engine.stopTunnel();
    await pass(10_000);
    expect(world.states).toEqual([]);

    handOver();
    await reach('connected');
    expect(world.states).toEqual(['detecting', 'reconnecting', 'connected']);
    expect(world.told.onReconnect.mock.calls).toEqual([[0, 'network_change']]);
    expect(world.plain.tickets.issued).toHaveLength(2);
    expect(load.mock.calls).toEqual([
      [expect.stringContaining(`"${world.plain.tickets.issued[1]?.token}"`), { nodeName: '香港 01' }],
    ]);
    expect(connectionManager.isCurrentlyConnected()).toBe(true);
    expect(world.nodes()).toEqual(everywhere(201));
    await world.expectCleanEnd();
  });

  test('three quick and two full attempts end in "failed"; a later check adopts the tunnel that they left', async () => {
    const world = await superviseTunnel();
    jest.spyOn(Math, 'random').mockReturnValue(0);
    world.engine.killTunnels(99);
    handOver();
    await reach('failed');

    expect(logged('排程重連')).toMatchObject([
      { mode: 'quick', delayMs: 1_000 },
      { mode: 'quick', delayMs: 1_400 },
      { mode: 'quick', delayMs: 2_800 },
      { mode: 'full', delayMs: 5_600 },
      { mode: 'full', delayMs: 11_200 },
    ]);
    expect(world.plain.tickets.issued.map(({ nodeId }) => nodeId)).toEqual([201, 201, 201, 201, 202, 202]);
    expect(world.told.onAttemptChange.mock.calls.map(([attempt]) => attempt)).toEqual([1, 2, 3, 4, 5, 5]);
    expect(world.told.onReconnectFailed.mock.calls).toEqual([[5, '重連失敗：已嘗試 5 次']]);
    await pass(200_000);
    expect(world.reopens()).toBe(5);

    world.engine.killTunnels(0);
    changeNetwork({ isConnected: true });
    await reach('connected');
    expect(world.reopens()).toBe(5);
    expect(world.told.onTunnelRestored.mock.calls).toEqual([[{ regionId: 202, nodeName: '香港 02' }]]);
    expect(world.nodes()).toEqual(everywhere(202));
    await world.expectCleanEnd();
  });

  test('the watchdog ends an episode whose attempt was refused the switch lock', async () => {
    const world = await superviseTunnel();
    const lock = connectionManager.tryAcquireSwitchLock('dashboard-node-switch');
    reconnectManager.requestDnsDeathReconnect();
    await pass(179_999);
    expect(reconnectManager.state).toBe('reconnecting');
    await pass(1);
    connectionManager.releaseSwitchLock(lock);
    expect(world.told.onReconnectFailed.mock.calls).toEqual([[1, '重連逾時：reconnecting 停留 180s 未完成']]);
    expect([reconnectManager.state, world.reopens()]).toEqual(['failed', 0]);
    await world.expectCleanEnd();
  });

  test.each([
    [60_000, []],
    [178_000, []],
    [180_000, ['detecting', 'reconnecting']],
  ])('without timer windows an episode that slept %i ms goes on when the user is back', async (sleptMs, more) => {
    const world = await superviseTunnel();
    native.timerWindow = null;
    world.engine.stopTunnel();
    world.engine.playNext('boxOpen', { delayMs: 3_000 });
    reconnectManager.requestDnsDeathReconnect();
    changeAppState('background');
    await pass(sleptMs);
    changeAppState('active');
    await pass(10_000);
    expect(world.states).toEqual(['detecting', 'reconnecting', ...more, 'connected']);
    expect([world.reopens(), world.told.onReconnectFailed.mock.calls]).toEqual([1, []]);
    await world.expectCleanEnd();
  });

  test.each<[{ message?: string; consentConfirmed?: boolean }, number]>([
    [{}, 1],
    [{ consentConfirmed: false }, 0],
    [{ message: 'VPN consent (ACTIVATE_VPN) not granted' }, 0],
  ])('a missing consent ends it after one attempt: %j', async ({ message = 'no consent', ...more }, prompts) => {
    const world = await superviseTunnel();
    const refusal = Object.assign(new Error(message), {
      nativeReason: { errorReason: 'vpn_consent_required', ...more },
    });
    const open = jest.spyOn(vedo(), 'open').mockRejectedValue(refusal);
    reconnectManager.requestDnsDeathReconnect();
    await reach('failed', 5_000);
    expect(open).toHaveBeenCalledTimes(1);
    expect(world.told.onVpnConsentRequired).toHaveBeenCalledTimes(prompts);
    expect(reportLogs).toHaveBeenCalledWith('auto', {
      vpnStatus: 'start_failed:android:permission',
      lastError: message,
    });
  });

  test.each([
    ['remote error: TLS alert', 1],
    ['EOF while reading the certificate', 1],
    ['EOF', 0],
  ])('three failures with "%s" recommend other domains %i time(s)', async (message, times) => {
    const world = await superviseTunnel();
    world.engine.playNext('setProfile', ...Array(3).fill({ fails: { message } }));
    reconnectManager.requestDnsDeathReconnect();
    await reach('connected');
    expect(reported().filter(({ errorCode }) => errorCode === 'sni_blocked_rotation_recommended_3')).toHaveLength(
      times,
    );
  });

  test('callbacks that throw do not hold it up', async () => {
    const world = await superviseTunnel();
    jest.spyOn(console, 'warn').mockImplementation(() => undefined);
    for (const callback of Object.values(world.told)) {
      callback.mockImplementation(() => {
        throw new Error('screen gone');
      });
    }
    world.engine.killNodes(world.plain.nodes.withId(201).ip);
    handOver();
    await reach('connected');
    expect(world.nodes()).toEqual(everywhere(202));
  });
});

describe("a quick reconnect's ticket", () => {
  test('a used-up allowance ends the episode at once, before the tunnel is touched', async () => {
    const world = await superviseTunnel();
    world.service.faults.set(ROUTES.ticket, REFUSALS.quotaExceeded);
    reconnectManager.requestDnsDeathReconnect();
    await reach('failed', 5_000);
    expect(world.told.onQuotaExhausted.mock.calls).toEqual([[expect.stringContaining('流量')]]);
    expect(world.engine.state()).toMatchObject({ status: 'connected', opens: 1 });
  });

  test.each([
    [130_000, 1],
    [120_000, 0],
  ])('without a new one, the old one with %i ms left gives %i open(s)', async (leftMs, reopens) => {
    const world = await superviseTunnel();
    const token = world.plain.tickets.issued[0]?.token ?? '';
    const config = await vedo().buildNodeProfile({ ...world.buildParamsOf(201), token });
    reconnectManager.commitCaptiveResume({ config, profileSessionExpiresAt: (Date.now() + leftMs) / 1_000 });
    world.service.faults.set(ROUTES.ticket, { status: 503 });
    reconnectManager.requestDnsDeathReconnect();
    await pass(15_000);
    expect(world.reopens()).toBe(reopens);
  });
});

describe('a fall-over', () => {
  test('leaves a dead node, and every later rebuild stays on the new one', async () => {
    const world = await superviseTunnel(201);
    world.plain.nodes.list.splice(1, 3);
    world.engine.killNodes(world.plain.nodes.withId(201).ip);
    handOver();
    await reach('connected');
    expect(world.nodes()).toEqual(everywhere(205));
    expect(world.told.onNodeDown.mock.calls).toEqual([[201]]);
    expect(reported()).toMatchObject([
      { nodeId: 201, eventType: 'fallback_switch', errorCode: 'node_down_3_failures' },
      { nodeId: 205, eventType: 'fallback_switch', fromOutbound: 'node-201', toOutbound: 'node-205' },
    ]);

    const wish = { forceProtocol: 'vless-reality', disabledTags: ['sk6-direct'], reason: 'test' };
    const rebuilds = [
      () => reconnectManager.reemitProfileAndReload(wish),
      () => vedo().resumeFromCaptivePortal(() => false),
      () => reconnectManager.requestDnsDeathReconnect(),
    ];
    for (const rebuild of rebuilds) {
      const before = world.reopens();
      void rebuild();
      await pass(10_000);
      expect([world.reopens() - before, world.nodes()]).toEqual([1, everywhere(205)]);
    }
    await world.expectCleanEnd();
  });

  test.each([
    ['plain', 211],
    ['basic', 201],
  ] as const)('with only VLESS rows left, "%s" goes to %i', async (username, nodeId) => {
    const world = await superviseTunnel(201, { username });
    world.plain.nodes.list.splice(1, 5);
    world.engine.killTunnels(4);
    handOver();
    await reach('connected');
    expect(world.nodes()).toEqual(everywhere(nodeId));
    if (username === 'basic') expect(logged('[fix-578]')).toMatchObject([{ googleEgressWorkerCount: 2 }]);
  });

  test.each([
    ['vless_single', 212],
    ['vless_merged', -999],
  ] as const)('in mode "%s" stays with the VLESS rows', async (connectionMode, regionId) => {
    const world = await superviseTunnel(211, { connectionMode });
    world.engine.killNodes(world.plain.nodes.withId(211).ip);
    handOver();
    await reach('connected');
    expect(world.nodes()).toEqual({ ...everywhere(212), supervisor: regionId });
    // Their profiles hold no ticket, so the quick attempts ask for none.
    expect(world.plain.tickets.issued.map(({ nodeId }) => nodeId)).toEqual([211, 212]);
    await world.expectCleanEnd();
  });

  test.each(['vless_single', 'vless_merged'] as const)('in mode "%s" is refused by a lesser plan', async (mode) => {
    const world = await superviseTunnel(211, { connectionMode: mode });
    world.user.canAccessVless = false;
    await storeSignIn(world.service);
    world.engine.killTunnels(99);
    handOver();
    await reach('failed');
    expect(logged('[ACL] refused')).toHaveLength(2);
    expect([world.reopens(), world.plain.tickets.issued.length]).toEqual([3, 1]);
  });

  test('takes the list from the signed records when its route fails', async () => {
    const world = await superviseTunnel();
    await cacheDnsTxtDiscoveryPolicies(world.service.state.discovery.rows('plain'), `plain:${world.user.id}`);
    world.service.faults.set(ROUTES.nodes, { status: 503 });
    world.engine.stopTunnel();
    reconnectManager.escalateToNodeSwitch('egress');
    await reach('connected');
    expect(logged('DNS TXT bootstrap')).toHaveLength(1);
    expect(world.nodes()).toEqual(everywhere(202));
  });

  test('an escalation makes the first attempt a full one, and tells of the node once', async () => {
    const world = await superviseTunnel();
    world.engine.killTunnels(1);
    reconnectManager.escalateToNodeSwitch('egress');
    reconnectManager.escalateToNodeSwitch('egress');
    await reach('connected');
    expect([world.reopens(), world.nodes()]).toEqual([1, everywhere(202)]);
    expect(world.told.onNodeDown.mock.calls).toEqual([[201]]);
    expect(reconnectManager.isNodeDown(201)).toBe(true);
    await world.expectCleanEnd();
    expect(reconnectManager.getDownNodes().size).toBe(0);
  });
});

describe('a rotation', () => {
  const rotating = (minMinutes: number, maxMinutes: number) =>
    superviseTunnel(201, { config: { rotation: { enabled: true, minMinutes, maxMinutes } } });

  test.each([
    [10, 20, 1_050_000],
    [20, 10, 1_200_000],
  ])('between %i and %i minutes builds the same node anew after %i ms', async (least, most, delayMs) => {
    jest.spyOn(Math, 'random').mockReturnValue(0.5);
    const world = await rotating(least, most);
    await pass(delayMs - 21_000);
    expect(world.states).toEqual([]);
    await pass(10_000);
    expect(world.told.onReconnect.mock.calls).toEqual([[0, 'rotation']]);
    expect(logged('排程重連')).toEqual([{ attempt: 4, delayMs: 1_000, mode: 'full', trigger: 'rotation' }]);
    expect(logged('已排程連線輪替')).toMatchObject([{ delayMs }, { delayMs }]);
    expect([world.reopens(), world.nodes()]).toEqual([1, everywhere(201)]);
    await world.expectCleanEnd();
  });

  test('whose ticket fails keeps the old tunnel and tries again next time', async () => {
    const world = await rotating(15, 15);
    world.service.faults.set(ROUTES.ticket, { ...REFUSALS.accountSuspended, times: 1 });
    await pass(900_000);
    expect(world.states).toEqual(['detecting', 'reconnecting', 'connected']);
    expect(world.engine.state()).toMatchObject({ status: 'connected', opens: 1 });
    expect(connectionManager.isCurrentlyConnected()).toBe(true);
    await pass(900_000);
    expect(world.reopens()).toBe(1);
    await world.expectCleanEnd();
  });

  test('does not come due in a pocket, where it would follow right on a renewal', async () => {
    const world = await rotating(15, 15);
    changeAppState('background');
    handOver();
    await pass(1_200_000);
    world.engine.log(world.engine.lines.ticketExpired(1));
    await pass(60_000);
    expect(world.reopens()).toBe(1);
    changeAppState('active');
    await pass(1_000_000);
    expect(world.reopens()).toBe(2);
    await world.expectCleanEnd();
  });

  test('kills a tunnel whose close hangs', async () => {
    const world = await rotating(15, 15);
    const forceKill = jest.spyOn(vedo(), 'forceKill');
    world.engine.playNext('boxClose', { neverSettles: true });
    await pass(900_000);
    expect(forceKill).toHaveBeenCalledTimes(1);
    expect([reconnectManager.state, world.reopens()]).toEqual(['connected', 1]);
  });
});

describe('a re-emit', () => {
  const wish = { forceProtocol: 'vless-reality', disabledTags: ['sk6-direct'], reason: 'tls_youtube_still_broken' };
  const reemit = (change = {}) => settled(reconnectManager.reemitProfileAndReload({ ...wish, ...change }));

  test('puts the protocol first, also against a plan, and later reconnects keep it', async () => {
    const world = await superviseTunnel(205);
    Object.assign(world.plain.nodes.withId(205).config, {
      urltestPlan: { protocols: [{ tag: 'sk6' }, { tag: 'vless-reality' }] },
    });
    await world.connect(205);
    expect(world.engine.way()?.leg).toBe('sk6-direct');

    const first = reconnectManager.reemitProfileAndReload({ ...wish, disabledTags: [] });
    expect(await reemit()).toMatchObject({ applied: false, reason: 'rebuild_inflight' });
    expect(await settled(first)).toMatchObject({
      applied: true,
      newBytes: expect.any(Number),
      oldBytes: expect.any(Number),
    });
    expect(world.engine.way()?.leg).toBe('vless-reality');

    expect(await reemit()).toMatchObject({ applied: true });
    reconnectManager.requestDnsDeathReconnect();
    expect(await reemit()).toMatchObject({ applied: false, reason: 'state_not_reconnectable' });
    await reach('connected');
    expect(JSON.stringify(world.engine.state())).not.toContain('sk6-direct');
    expect(await reemit()).toMatchObject({ applied: false, reason: 'upfront_noop_escalated' });
    expect(reported()).toMatchObject([{ errorCode: 'auto_protocol_switch_noop:observability-only' }]);
    // As a login page does whose end nobody waits for.
    await connectionManager.disconnect();
    expect(await reemit()).toMatchObject({ applied: false, reason: 'state_not_reconnectable' });
    await world.expectCleanEnd();
  });

  test('that would change nothing moves on to the VLESS fallback', async () => {
    const world = await superviseTunnel(205);
    const build = jest.spyOn(vedo(), 'buildNodeProfile');
    reconnectManager.updateLastConfig({ outbounds: [{ tag: 'proxy', outbounds: ['reality-hk', 'vless-fb-n1'] }] }, null);
    expect(await reemit()).toMatchObject({ applied: true, reason: `noop_escalate_to_vlessfb:${wish.reason}` });
    expect(build.mock.calls[0]?.[0].nodeConfigJson).toMatch(
      /"fallbackPriority":\["vless-fb",.*"disableSubOutbounds":\[\]/,
    );
    expect(world.reopens()).toBe(1);
  });

  test.each([
    ['protocol_not_in_pool', 201, 'sk6'],
    ['vless_merged_mode', 211, 'vless_merged'],
    ['unchanged', 205, 'sk6'],
  ] as const)('loads nothing when it ends as "%s"', async (reason, nodeId, connectionMode) => {
    const world = await superviseTunnel(nodeId, { connectionMode });
    const sameButForTicket = await vedo().buildNodeProfile({
      ...world.buildParamsOf(nodeId),
      token: `${world.plain.tickets.issued[0]?.token}2`,
    });
    jest.spyOn(vedo(), 'buildNodeProfile').mockResolvedValue(sameButForTicket);
    expect(await reemit()).toMatchObject({ applied: false, reason });
    expect(world.reopens()).toBe(0);
  });

  test('whose open fails leaves the old profile to a reconnect', async () => {
    const world = await superviseTunnel(205);
    jest.spyOn(vedo(), 'open').mockImplementationOnce(async () => {
      world.engine.stopTunnel();
      throw new Error('reload failed');
    });
    await expect(reemit()).rejects.toThrow('reload failed');
    await passUntil(() => world.told.onReconnect.mock.calls.length === 1);
    expect(JSON.stringify(world.engine.state())).toContain('sk6-direct');
  });
});
