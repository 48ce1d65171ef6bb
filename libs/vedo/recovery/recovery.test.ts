import { openUrl } from '@/platform/open-url';
import { CAPTIVE_PORTAL_LOGIN_URL } from '@/settings/captive-portal';
import { DNS_HEALTH_HOSTS } from '@/settings/preflight';
import {
  endSupervision,
  pass,
  passUntil,
  settled,
  superviseTunnel,
  type SupervisedWorld,
} from '@/tests/fixtures/supervised-tunnel';
import { changeAppState } from '@/tests/platform/app-state';
import { native } from '@/tests/platform/native-modules';
import { changeNetwork } from '@/tests/platform/network-state';
import { denied, ROUTES } from '@/tools/service/plain';
import { CAPTIVE_ACTION_TAG, captivePortalState } from '@/utils/captive-portal';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { runPreflightDiagnostic } from '@/utils/preflight-diagnostic';
import { reconnectManager } from '@/utils/reconnect-manager';
import { closeVpnForSessionEnd } from '@/utils/session-end';
import { runTunnelOp } from '@/utils/tunnel/tunnel-op';
import { vedo, VEdo } from '..';

jest.mock('@/platform/open-url', () => ({ openUrl: jest.fn(async () => undefined) }));
jest.mock('@/platform/interactions', () => ({ afterInteractions: () => () => undefined }));
jest.mock('@/utils/logs/report', () => ({ reportLogs: jest.fn(async () => undefined) }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn() } }));
jest.mock('@/utils/connectivity-reporter', () => ({ reportConnectivity: jest.fn() }));

const EGRESS = {
  urltestConfig: { toleranceMs: 50 },
  googleEgressTiers: { schemaVersion: 1, tiers: [{ kind: 'hysteria2', nodeId: 7 }] },
};

let world: SupervisedWorld;

const portal = (action: string, state = '') => world.engine.marker(CAPTIVE_ACTION_TAG, { action, state });
const sayTicketIsStale = () => world.engine.log(world.engine.lines.ticketExpired(1));
const opens = () => world.engine.state().opens;

async function pause(): Promise<void> {
  portal('pause_request', 'confirmed_portal');
  await pass(1_000);
}

/** The engine, the app and the backend agree on the node, or that there is none. */
function expectConnectedTo(nodeId: number | null): void {
  const { engine, backend } = world.nodes();
  const app = connectionManager.getCurrentConnection()?.nodeId ?? null;
  expect({ engine, app, backend }).toEqual({ engine: nodeId, app: nodeId, backend: nodeId });
}

beforeEach(async () => {
  world = await superviseTunnel(201, { config: EGRESS });
});

afterEach(async () => {
  try {
    world.engine.reset();
    await world.expectCleanEnd();
    const logged = JSON.stringify(jest.mocked(logApp).mock.calls);
    for (const { token } of world.plain.tickets.issued) expect(logged).not.toContain(token);
  } finally {
    endSupervision();
  }
});

describe('a stale ticket', () => {
  test('is replaced in the running tunnel each time', async () => {
    world.plain.tickets.terms.lifeMs = 20_000;
    await world.connect(201);
    await pass(29_000);
    expect([opens(), world.engine.way()?.carries]).toEqual([3, true]);
    expectConnectedTo(201);

    await pass(300_000);
    expect(opens()).toBeGreaterThan(12);
    expectConnectedTo(201);
  });

  test('that was replaced does for a reconnect that gets no new one', async () => {
    world.plain.tickets.terms.lifeMs = 200_000;
    await world.connect(201);
    await pass(210_000);
    expect(opens()).toBe(3);
    world.service.faults.set(ROUTES.ticket, { status: 503 });
    reconnectManager.requestDnsDeathReconnect();
    await pass(15_000);
    expect([opens(), reconnectManager.state]).toEqual([4, 'connected']);
  });

  test('is replaced soon after a long failure of the ticket route, which is not pressed meanwhile', async () => {
    world.plain.tickets.terms.lifeMs = 60_000;
    await world.connect(201);
    const endFailure = world.service.faults.set(ROUTES.ticket, { status: 503 });
    const asked = () => world.service.received(ROUTES.ticket).length;
    await pass(300_000);
    const before = asked();
    await pass(300_000);
    expect(asked() - before).toBeLessThanOrEqual(20);
    endFailure();
    await pass(70_000);
    expect(opens()).toBeGreaterThan(2);
    expectConnectedTo(201);

    // The next failure is a first one again.
    const expiredMs = world.engine.expiredTicketMs();
    world.service.faults.set(ROUTES.ticket, { ...denied('TIER_EXPIRED'), times: 1 });
    await pass(120_000);
    expect(world.engine.expiredTicketMs() - expiredMs).toBeLessThan(20_000);
  });

  test('is replaced in a pocket too when the first request fails, and the phone sleeps again', async () => {
    world.plain.tickets.terms.lifeMs = 60_000;
    await world.connect(201);
    changeAppState('background');
    world.service.faults.set(ROUTES.ticket, { status: 503, times: 1 });
    await pass(70_000);
    expect([opens(), world.engine.way()?.carries, world.timers.isFrozen()]).toEqual([3, true, true]);
  });

  test('that is not renewed leaves tunnel and presence as they are', async () => {
    world.service.faults.set(ROUTES.ticket, denied('TIER_EXPIRED'));
    sayTicketIsStale();
    await pass(2_000);
    expect([opens(), world.service.received(ROUTES.ticket).length]).toEqual([1, 2]);
    expectConnectedTo(201);
  });

  test('whose renewal costs the tunnel leads to a reconnect', async () => {
    jest.spyOn(vedo, 'open').mockImplementationOnce(async () => {
      world.engine.stopTunnel();
      throw new Error('reload failed');
    });
    sayTicketIsStale();
    await pass(20_000);
    expect([opens(), reconnectManager.state]).toEqual([2, 'connected']);
    expectConnectedTo(201);
  });

  test('leaves alone the tunnel that a reconnect has opened meanwhile', async () => {
    world.engine.playNext('buildEngineProfile', { delayMs: 10_000 });
    sayTicketIsStale();
    await pass(500);
    reconnectManager.requestDnsDeathReconnect();
    await pass(20_000);
    expect([opens(), reconnectManager.state]).toEqual([2, 'connected']);
    expectConnectedTo(201);
  });

  test.each([
    [14_000, 2],
    [16_000, 1],
  ])('waits for a switch of %d ms, but not for ever', async (heldMs, tunnels) => {
    const lock = connectionManager.tryAcquireSwitchLock('test');
    sayTicketIsStale();
    await pass(heldMs);
    expect(opens()).toBe(1);
    connectionManager.releaseSwitchLock(lock);
    await pass(10_000);
    expect(opens()).toBe(tunnels);
  });

  test('is left alone behind a portal', async () => {
    portal('portal_confirmed');
    for (let line = 0; line < 4; line += 1) {
      sayTicketIsStale();
      await pass(6_000);
    }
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
  world.engine.playNext('buildEngineProfile', { fails: 'sing_box_parse_config_error' });
  await killEgress();
  expect([opens(), hasEgress()]).toEqual([1, true]);

  await world.connect(201);
  await killEgress();
  expect([opens(), hasEgress()]).toEqual([3, false]);
  await world.connect(201);
  expect(hasEgress()).toBe(true);
});

describe('dead name resolution', () => {
  function killNames(...more: string[]): void {
    for (const host of [...DNS_HEALTH_HOSTS, ...more]) world.service.faults.set(`https://${host}`, { transport: 'dns' });
  }

  test('is found by the heartbeat, gets another resolver, and then a reconnect', async () => {
    const reconnected = world.told.onReconnect;
    await pass(300_000);
    expect(opens()).toBe(1);

    killNames();
    const loads = jest.spyOn(native.box ?? {}, 'setProfile');
    await passUntil(() => opens() === 2, 330_000);
    expect(loads.mock.calls).toEqual([[expect.stringContaining('"final":"dns_proxy_alt_1"'), '香港 01']]);
    expect(reconnected).not.toHaveBeenCalled();
    await passUntil(() => reconnected.mock.calls.length > 0, 330_000);
    expect(reconnected.mock.calls).toEqual([[0, 'dns_death']]);
    expectConnectedTo(201);
  });

  test('is found by the diagnostics, and keeps its resolver when the rebuild fails', async () => {
    const reconnect = jest.spyOn(reconnectManager, 'requestDnsDeathReconnect');
    killNames('youtube.com');
    world.engine.playNext('buildEngineProfile', { fails: 'sing_box_parse_config_error' });
    for (let run = 0; run < 3; run += 1) await settled(runPreflightDiagnostic('post-vpn'));
    await pass(6_000);
    expect(reconnect).toHaveBeenCalledTimes(1);
    const next = await vedo.buildNodeProfile({ ...world.buildParamsOf(201), token: 'vt_next' });
    expect(next).toContain('"final":"dns_proxy"');
  });
});

test("a leg's resets and time-outs reach the supervisor", async () => {
  const noted = jest.spyOn(reconnectManager, 'noteNativeLegFailure');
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
    await pause();
    expect(openUrl).toHaveBeenCalledWith(CAPTIVE_PORTAL_LOGIN_URL);
    await expect(world.connect(201)).rejects.toThrow('connect ticket blocked by captive portal gate');
    await pass(120_000);
    expectConnectedTo(null);

    portal('resume_request');
    await pass(1_000);
    expect([captivePortalState.getPhase(), connectionManager.isCurrentlyConnected()]).toEqual(['idle', true]);
    expect(world.told.onTunnelRestored).toHaveBeenCalledTimes(1);
    expectConnectedTo(201);
  });

  test('whose resume overtakes a rebuild keeps its place when that one ends', async () => {
    world.engine.playNext('setProfile', { delayMs: 10_000 });
    sayTicketIsStale();
    await pass(500);
    await pause();
    world.engine.playNext('boxOpen', { delayMs: 12_000 });
    portal('resume_request');
    await pass(30_000);
    expectConnectedTo(201);
  });

  test('whose resume fails frees the place, and is tried again in the foreground', async () => {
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

  test('that the user answers in a browser gives him his tunnel back there, though the network is late', async () => {
    await pause();
    changeAppState('background');
    const comeBack = world.service.faults.set(ROUTES.ticket, { transport: 'refused' });
    portal('resume_request');
    await pass(10_000);
    comeBack();
    await pass(30_000);
    expect([captivePortalState.getPhase(), world.timers.isFrozen()]).toEqual(['idle', true]);
    expectConnectedTo(201);
  });

  test.each<[string, () => void]>([
    ['ticket', () => world.service.faults.set(ROUTES.ticket, { delayMs: 4_000, times: 1 })],
    ['open', () => world.engine.conditions({ openMs: 4_000 })],
  ])('whose resume has a slow %s is not fought by the check that a change of network starts', async (_, slowDown) => {
    await pause();
    slowDown();
    portal('resume_request');
    changeNetwork({ type: 'cellular', isConnected: true });
    await pass(30_000);
    expect([captivePortalState.getPhase(), reconnectManager.state, opens()]).toEqual(['idle', 'connected', 2]);
    expectConnectedTo(201);
  });

  test('whose resume the user overtakes with a connect does not hold the new tunnel paused', async () => {
    await pause();
    world.engine.playNext('buildEngineProfile', { delayMs: 3_000 });
    portal('resume_request');
    await pass(500);
    await world.connect(202);
    await pass(10_000);
    expect(captivePortalState.getPhase()).toBe('idle');
    expectConnectedTo(202);
  });

  test("whose notice is answered after a stop begins no pause, since nobody would hear of the pause's end", async () => {
    await settled(closeVpnForSessionEnd('explicit_logout'));
    world.engine.playNext('captivePortalConsumePendingAction', { answer: 'pause_login' });
    changeAppState('background');
    changeAppState('active');
    await pass(1_000);
    await world.connect(202);
    expectConnectedTo(202);
  });

  test.each([
    ['the native part gives up', async () => portal('resume_giveup')],
    ['the user stops', () => closeVpnForSessionEnd('explicit_logout')],
  ])('lets the user connect again after %s during the pause', async (_, end) => {
    await pause();
    await settled(end());
    portal('resume_request');
    await pass(1_000);
    expectConnectedTo(null);
    await world.connect(202);
    expectConnectedTo(202);
  });

  test('cannot be resumed by a session that was given no connection', async () => {
    await expect(new VEdo().resumeFromCaptivePortal(() => false)).rejects.toThrow('無可用連線 context');
  });

  test('that is given up during the build leaves nothing behind', async () => {
    await pause();
    world.engine.playNext('buildEngineProfile', { delayMs: 2_000 });
    portal('resume_request');
    await pass(1_000);
    portal('resume_giveup');
    await pass(3_000);
    expect(captivePortalState.getPhase()).toBe('idle');
    expectConnectedTo(null);
  });

  test('leaves no tunnel of a resume that the engine calls a failure', async () => {
    await pause();
    world.engine.playNext('boxOpen', { fails: 'sing_box_dial_error', works: true });
    portal('resume_request');
    await pass(1_500);
    expect([captivePortalState.getPhase(), world.engine.state().status]).toEqual(['paused', 'disconnected']);
  });

  test('keeps down the tunnel of a rebuild that it has overtaken', async () => {
    world.engine.playNext('boxOpen', { delayMs: 2_000 });
    sayTicketIsStale();
    await pass(500);
    // The native part pauses by itself, so the session sees no close.
    world.engine.loseTunnel();
    portal('pause_confirmed');
    await pass(3_000);
    expect([opens(), world.engine.state().status]).toEqual([2, 'disconnected']);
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
    WAITS[wait]?.();
    await begin();
    await pass(500);
    expect(world.plain.tickets.issued).toHaveLength(2);
  }

  describe.each(Object.keys(WAITS))('that waits for the %s', (wait) => {
    test.each(Object.entries(STOPS))('does not undo %s', async (__, stop) => {
      await beginAndHold(wait);
      await settled(stop());
      await pass(10_000);
      expectConnectedTo(null);
      // Only an open that the native part has not begun yet comes up at all.
      expect(opens()).toBe(wait === 'open' ? 2 : 1);
    });

    test('leaves alone the connection that the user makes after a stop', async () => {
      await beginAndHold(wait);
      world.engine.conditions({ openMs: 350 });
      await settled(closeVpnForSessionEnd('explicit_logout'));
      await world.connect(202);
      await pass(10_000);
      expect(connectionManager.getCurrentConnection()?.nodeId).toBe(202);
      expect(world.plain.presence.all()).toMatchObject([{ nodeId: 202 }]);
      expect(world.engine.state().status).toBe('connected');
    });
  });

  test('takes its own tunnel down when the close of the stop got no answer', async () => {
    await beginAndHold('open');
    world.engine.playNext('boxClose', { neverSettles: true });
    await settled(closeForGood().then(() => connectionManager.disconnect()));
    expectConnectedTo(null);
  });

  test('ends when another connection takes the place of its own', async () => {
    await beginAndHold('build');
    vedo.setStaleTicketContext({ ...world.buildParamsOf(202), userId: world.user.id, nodeId: 202, nodeName: '' });
    await pass(10_000);
    expect(opens()).toBe(1);
  });

  test('does not begin once a stop is under way', async () => {
    world.engine.playNext('boxClose', slow);
    const closing = closeForGood();
    await begin();
    await settled(closing);
    await pass(10_000);
    expect([opens(), world.plain.tickets.issued.length]).toEqual([1, 1]);
  });
});

test('a stop while the resumed connection is being recorded is not undone either', async () => {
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
