import { openUrl } from '@/platform/open-url';
import { CAPTIVE_PORTAL_LOGIN_URL } from '@/settings/captive-portal';
import { DNS_HEALTH_HOSTS } from '@/settings/preflight';
import { playPlainUser } from '@/tests/fixtures/plain-user';
import { changeAppState } from '@/tests/platform/app-state';
import { native } from '@/tests/platform/native-modules';
import { startPhoneTimers } from '@/tests/platform/timers';
import { denied, ROUTES } from '@/tools/service/plain';
import { CAPTIVE_ACTION_TAG, captivePortalState } from '@/utils/captive-portal';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { runPreflightDiagnostic } from '@/utils/preflight-diagnostic';
import { reconnectManager } from '@/utils/reconnect-manager';
import { provideEngine } from '@/utils/tunnel/engine';
import { closeVpnForSessionEnd } from '@/utils/tunnel/session-end';
import { beginUnlockedOpen, runTunnelOp } from '@/utils/tunnel/tunnel-op';
import { VEdo } from '..';
import { getDnsFinalLegOverride, isGoogleEgressRouteSuppressed } from '../profile';

jest.mock('@/platform/open-url', () => ({ openUrl: jest.fn(async () => undefined) }));
jest.mock('@/utils/logs/report', () => ({ reportLogs: jest.fn(async () => undefined) }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const EGRESS = { googleEgressTiers: { schemaVersion: 1, tiers: [{ kind: 'hysteria2', nodeId: 7 }] } };
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);

let world: Awaited<ReturnType<typeof playPlainUser>>;
let timers: ReturnType<typeof startPhoneTimers>;
let vedo: VEdo;

async function settled<T>(work: Promise<T>, passMs = 1_000): Promise<T> {
  work.catch(() => undefined);
  await pass(passMs);
  return work;
}

/** As the dashboard connects. */
async function connect(nodeId = 201): Promise<void> {
  const { ip: lineIP, port, name: nodeName } = world.plain.nodes.withId(nodeId);
  const userId = world.user.id;
  const buildParams = { lineIP, port, nodeType: 'sk6', nodeConfigJson: JSON.stringify(EGRESS) };
  const open = beginUnlockedOpen();
  await vedo.initialize();
  const ticket = await connectionManager.issueConnectTicket(userId, nodeId, { startHeartbeat: false });
  const profile = await vedo.buildNodeProfile({ ...buildParams, token: ticket.profileSession.token });
  vedo.setStaleTicketContext({ ...buildParams, userId, nodeId, nodeName });
  open.markNativeEntered();
  await vedo.setProfile(profile, { nodeName });
  await vedo.open();
  connectionManager.resumeHeartbeat();
  reconnectManager.start({ profile, nodeId, userId, nodeName, buildParams, profileSessionExpiresAt: ticket.expiresAt });
}

const portal = (action: string, state = '') => world.engine.marker(CAPTIVE_ACTION_TAG, { action, state });
const sayTicketIsStale = () => world.engine.log(world.engine.lines.ticketExpired(1));
const opens = () => world.engine.state().opens;

async function pause(): Promise<void> {
  portal('pause_request', 'confirmed_portal');
  await pass(1_000);
}

/** The engine, the app and the backend agree on the node, or that there is none. */
function expectConnectedTo(nodeId: number | null): void {
  const { engine, plain } = world;
  expect({
    engine: engine.way()?.nodeAddress,
    app: connectionManager.getCurrentConnection()?.nodeId,
    backend: plain.presence.all().map((one) => one.nodeId),
  }).toEqual(nodeId === null ? { backend: [] } : { engine: plain.nodes.withId(nodeId).ip, app: nodeId, backend: [nodeId] });
}

let startedAt = 1_800_000_000_000;

beforeEach(async () => {
  // The services outlive a test, and with them their throttles.
  timers = startPhoneTimers({ now: (startedAt += 86_400_000) });
  jest.clearAllMocks();
  changeAppState('active');
  world = await playPlainUser();
  provideEngine((vedo = new VEdo()));
});

afterEach(async () => {
  world.engine.reset();
  await settled(closeVpnForSessionEnd('explicit_logout'));
  const left = timers.left().filter((timer) => /libs\/vedo\/recovery|dns-death|captive-portal/.test(timer));
  jest.restoreAllMocks();
  jest.useRealTimers();
  expect(left).toEqual([]);
  const logged = JSON.stringify(jest.mocked(logApp).mock.calls);
  for (const { token } of world.plain.tickets.issued) expect(logged).not.toContain(token);
});

describe('a stale ticket', () => {
  test('is replaced in the running tunnel and in the profile that a reconnect loads, three times at most', async () => {
    const kept = jest.spyOn(reconnectManager, 'updateLastConfig');
    world.plain.tickets.terms.lifeMs = 20_000;
    await settled(connect());
    await pass(29_000);
    expect([opens(), world.engine.way()?.carries]).toEqual([2, true]);
    expect(kept.mock.calls).toEqual([[expect.stringContaining(world.plain.tickets.issued[1]?.token ?? '?')]]);
    expectConnectedTo(201);

    await pass(120_000);
    expect(opens()).toBe(4);
    await settled(connect(202));
    await pass(29_000);
    expect(opens()).toBe(6);
    expectConnectedTo(202);
  });

  test('that is not renewed leaves tunnel and presence as they are', async () => {
    await settled(connect());
    world.service.faults.set(ROUTES.ticket, denied('TIER_EXPIRED'));
    sayTicketIsStale();
    await pass(2_000);
    expect([opens(), world.service.received(ROUTES.ticket).length]).toEqual([1, 2]);
    expectConnectedTo(201);
  });

  test.each([
    [14_000, 2],
    [16_000, 1],
  ])('waits for a switch of %d ms, but not for ever', async (heldMs, tunnels) => {
    await settled(connect());
    const lock = connectionManager.tryAcquireSwitchLock('test');
    sayTicketIsStale();
    await pass(heldMs);
    expect(opens()).toBe(1);
    connectionManager.releaseSwitchLock(lock);
    await pass(10_000);
    expect(opens()).toBe(tunnels);
  });

  test('is left alone behind a portal, and by a session that was given no connection', async () => {
    await vedo.initialize();
    sayTicketIsStale();
    await expect(vedo.resumeFromCaptivePortal(() => false)).rejects.toThrow('無可用連線 context');
    await settled(connect());
    portal('portal_confirmed');
    for (let line = 0; line < 4; line += 1) await settled(Promise.resolve(sayTicketIsStale()), 6_000);
    expect(world.service.received(ROUTES.ticket)).toHaveLength(1);
    portal('portal_cleared');
    sayTicketIsStale();
    await pass(1_000);
    expect(opens()).toBe(2);
  });
});

test('a dead egress pool is left out of the next tunnel, unless that cannot be built', async () => {
  const hasEgress = () => world.engine.state().running?.legs.some(({ group }) => group === 'google-egress');
  async function killEgress(): Promise<void> {
    world.engine.testLegs({ 'hy2-ge-7': 'context deadline exceeded' });
    await pass(60_000);
    world.engine.testLegs();
    await pass(1_000);
  }
  await settled(connect());
  world.engine.playNext('buildEngineProfile', { fails: 'sing_box_parse_config_error' });
  await killEgress();
  expect([opens(), hasEgress(), isGoogleEgressRouteSuppressed()]).toEqual([1, true, false]);

  await settled(connect());
  await killEgress();
  expect([opens(), hasEgress()]).toEqual([3, false]);
  await settled(connect(202));
  expect(isGoogleEgressRouteSuppressed()).toBe(false);
});

describe('dead name resolution', () => {
  const killNames = () => DNS_HEALTH_HOSTS.forEach((host) => world.service.faults.set(`https://${host}`, { transport: 'dns' }));

  test('is found by the heartbeat, gets another resolver, and then a reconnect', async () => {
    jest.spyOn(Math, 'random').mockReturnValue(0.5);
    const reconnected = jest.fn();
    reconnectManager.setCallbacks({ onReconnect: reconnected });
    await settled(connect());
    await pass(200_000);
    expect(opens()).toBe(1);

    killNames();
    const loads = jest.spyOn(native.box ?? {}, 'setProfile');
    await pass(140_000);
    expect(loads.mock.calls).toEqual([[expect.stringContaining('"final":"dns_proxy_alt_1"'), '香港 01']]);
    expect(reconnected).not.toHaveBeenCalled();
    await pass(180_000);
    expect(reconnected.mock.calls).toEqual([[1, 'dns_death']]);
    expectConnectedTo(201);
  });

  test('is found by the diagnostics, and keeps its resolver when the rebuild fails', async () => {
    const reconnect = jest.spyOn(reconnectManager, 'requestDnsDeathReconnect');
    await settled(connect());
    killNames();
    world.service.faults.set('https://youtube.com', { transport: 'dns' });
    world.engine.playNext('buildEngineProfile', { fails: 'sing_box_parse_config_error' });
    for (let run = 0; run < 3; run += 1) await settled(runPreflightDiagnostic('post-vpn'), 15_000);
    expect(reconnect).toHaveBeenCalledTimes(1);
    expect(getDnsFinalLegOverride()).toBeNull();
  });
});

test("a leg's resets and time-outs reach the supervisor", async () => {
  const noted = jest.spyOn(reconnectManager, 'noteNativeLegFailure');
  await settled(connect());
  const outcomes = [{ dial_error: 'conn_reset' }, { close_reason: 'timed_out' }, { close_reason: 'eof' }] as const;
  for (const outcome of outcomes) {
    world.engine.marker('sprint58-wa-conn-dial-outcome', { outbound_tag: 'trojan', ...outcome }, true);
  }
  expect(noted.mock.calls).toEqual([
    ['trojan', 'rst'],
    ['trojan', 'timeout'],
  ]);
});

describe('a portal', () => {
  test('has the tunnel closed for its login page, and brought back afterwards', async () => {
    const restored = jest.fn();
    reconnectManager.setCallbacks({ onTunnelRestored: restored });
    await settled(connect());
    await pause();
    expect(openUrl).toHaveBeenCalledWith(CAPTIVE_PORTAL_LOGIN_URL);
    await expect(connect()).rejects.toThrow('connect ticket blocked by captive portal gate');
    await pass(120_000);
    expectConnectedTo(null);

    portal('resume_request');
    await pass(1_000);
    expect([captivePortalState.getPhase(), connectionManager.isCurrentlyConnected()]).toEqual(['idle', true]);
    expect(restored).toHaveBeenCalledTimes(1);
    expectConnectedTo(201);
  });

  test('whose resume fails frees the place, and is tried again in the foreground', async () => {
    await settled(connect());
    await pause();
    changeAppState('background');
    world.engine.playNext('boxOpen', { fails: 'sing_box_dial_error' });
    portal('resume_request');
    await pass(1_000);
    expect(captivePortalState.getPhase()).toBe('paused');
    expectConnectedTo(null);
    changeAppState('active');
    await pass(30_000);
    expect([captivePortalState.getPhase(), reconnectManager.state, opens()]).toEqual(['idle', 'connected', 2]);
    expectConnectedTo(201);
  });

  test.each([
    ['the native part gives up', async () => portal('resume_giveup')],
    ['the user stops', () => closeVpnForSessionEnd('explicit_logout')],
  ])('lets the user connect again after %s during the pause', async (_, end) => {
    await settled(connect());
    await pause();
    await settled(end());
    portal('resume_request');
    await pass(1_000);
    expectConnectedTo(null);
    await settled(connect(202));
    expectConnectedTo(202);
  });

  test('that is given up during the build leaves nothing behind', async () => {
    await settled(connect());
    await pause();
    world.engine.playNext('buildEngineProfile', { delayMs: 2_000 });
    portal('resume_request');
    await pass(1_000);
    portal('resume_giveup');
    await pass(3_000);
    expect(captivePortalState.getPhase()).toBe('idle');
    expectConnectedTo(null);
  });

  test('keeps down the tunnel of a rebuild that it has overtaken', async () => {
    await settled(connect());
    world.engine.playNext('boxOpen', { delayMs: 2_000 });
    sayTicketIsStale();
    await pass(500);
    await pause();
    await pass(3_000);
    expectConnectedTo(null);
  });
});

describe.each<[string, () => Promise<void>]>([
  ['rebuild', async () => sayTicketIsStale()],
  ['captive resume', () => pause().then(() => portal('resume_request'))],
])('a %s', (_, begin) => {
  const slow = { delayMs: 3_000 };
  const WAITS: Record<string, () => void> = {
    'ticket on its way': () => world.service.faults.set(ROUTES.ticket, { ...slow, after: true, times: 1 }),
    build: () => world.engine.playNext('buildEngineProfile', slow),
    load: () => world.engine.playNext('setProfile', slow),
    open: () => world.engine.playNext('boxOpen', slow),
    'answer of the open': () => world.engine.conditions({ openMs: slow.delayMs }),
  };
  const closeForGood = () => runTunnelOp('close_terminal', () => vedo.closeWithOutcome(), { waitMs: 0 });
  const STOPS: Record<string, () => Promise<unknown>> = {
    'a sign-out': () => closeVpnForSessionEnd('explicit_logout'),
    'a close that leaves the supervisor running': () => closeForGood().then(() => connectionManager.disconnect()),
    'a switch that gets no further than its close': async () => {
      reconnectManager.stop();
      await vedo.close();
      await connectionManager.disconnect();
    },
  };

  async function beginAndHold(wait: string): Promise<void> {
    await settled(connect());
    WAITS[wait]?.();
    await begin();
    await pass(500);
    expect(world.plain.tickets.issued).toHaveLength(2);
  }

  describe.each(Object.keys(WAITS))('that waits for the %s', (wait) => {
    test.each(Object.entries(STOPS))('does not undo %s', async (__, stop) => {
      await beginAndHold(wait);
      await settled(stop(), 10_000);
      expectConnectedTo(null);
    });

    test('leaves alone the connection that the user makes after a stop', async () => {
      await beginAndHold(wait);
      world.engine.conditions({ openMs: 350 });
      await settled(closeVpnForSessionEnd('explicit_logout').then(() => connect(202)), 10_000);
      expect(connectionManager.getCurrentConnection()?.nodeId).toBe(202);
      expect(world.plain.presence.all()).toMatchObject([{ nodeId: 202 }]);
      expect(world.engine.state().status).toBe('connected');
    });
  });

  test('does not begin once a stop is under way', async () => {
    await settled(connect());
    world.engine.playNext('boxClose', slow);
    const closing = closeForGood();
    await begin();
    await settled(closing, 10_000);
    expect([opens(), world.plain.tickets.issued.length]).toEqual([1, 1]);
  });
});

test('a stop while the resumed connection is being recorded is not undone either', async () => {
  await settled(connect());
  await pause();
  const adopt = connectionManager.adoptIssuedConnection.bind(connectionManager);
  jest.spyOn(connectionManager, 'adoptIssuedConnection').mockImplementation(async (...connection) => {
    await closeVpnForSessionEnd('explicit_logout');
    await adopt(...connection);
  });
  portal('resume_request');
  await pass(3_000);
  expectConnectedTo(null);
});
