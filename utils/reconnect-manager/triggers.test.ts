/*
 * Plays the events that make the supervisor check, repair or reopen a tunnel: changes of network,
 * failed heartbeats, dead DNS, returns to the foreground, login pages and markers from the engine.
 * Each test supervises a tunnel in a simulated world, sets its faults first, then raises the event
 * and moves the fake clock. The outcome is read from the states passed through, the number of
 * reopens, the callbacks told and the place that the device holds. Faults must be set before the
 * event, as a check may begin in the same tick. `endSupervision` clears up after each test.
 */
import {
  endSupervision,
  everywhere,
  pass,
  passUntil,
  reach,
  superviseTunnel,
  type SupervisedWorld,
} from '@/tests/fixtures/supervised-tunnel';
import { changeAppState } from '@/tests/platform/app-state';
import { native } from '@/tests/platform/native-modules';
import { changeNetwork } from '@/tests/platform/network-state';
import { ROUTES } from '@/tools/service/plain';
import { CAPTIVE_ACTION_TAG, captivePortalState } from '@/utils/captive-portal';
import { connectionManager } from '@/utils/connection-manager';
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { getFireMarkerCount } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { getBannedOutboundsSync, recordOutboundFailure } from '@/utils/outbound-ban-list';
import { CONNECTED_SERVICES } from '@/utils/probes/public-ip/services';
import { getDroppedSlowProxiesSync, recordSlowProxySample } from '@/utils/slow-proxy-drop-list';
import { vedo } from '@/utils/tunnel/engine';
import { reconnectManager } from '.';

// `logApp` is more than silenced: the tests of the foreground read the levels of repair from its
// calls.
jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn() } }));
jest.mock('@/utils/logs/report', () => ({ reportLogs: jest.fn(async () => null) }));
// The callback is dropped, so work put off until after interactions does not run here.
jest.mock('@/platform/interactions', () => ({ afterInteractions: () => () => undefined }));
jest.mock('@/utils/connectivity-reporter', () => ({ reportConnectivity: jest.fn() }));

afterEach(endSupervision);

const goOffline = () => changeNetwork({ type: 'none', isConnected: false });
const goOnline = (type: string) => changeNetwork({ type, isConnected: true });

describe('a tunnel that works without a place for its device', () => {
  async function losePlace(): Promise<SupervisedWorld> {
    const world = await superviseTunnel();
    // Gives up the device's place behind the supervisor's back. The tunnel itself goes on working,
    // so nothing but a check can notice the loss.
    await connectionManager.disconnect();
    await pass(100);
    expect(world.nodes().backend).toBeNull();
    return world;
  }

  test('gets one, and its heartbeats, with the next check', async () => {
    const world = await losePlace();
    goOnline('cellular');
    await pass(5_000);
    expect([world.nodes(), connectionManager.isCurrentlyConnected()]).toEqual([everywhere(201), true]);
    await world.expectCleanEnd();
  });

  test('gives it back when it ends meanwhile', async () => {
    const world = await losePlace();
    // The connect is answered after 3 s, but the tunnel ends after 1 s. A place granted to a
    // tunnel that is already gone has to be given back, or the device would go on holding it.
    world.service.faults.set(ROUTES.connect, { delayMs: 3_000, after: true });
    goOnline('cellular');
    await pass(1_000);
    await world.expectCleanEnd();
  });
});

test("a tunnel that has gone does not keep the app's own requests", async () => {
  const world = await superviseTunnel();
  const unbind = jest.spyOn(native.box as Required<NonNullable<typeof native.box>>, 'unbindProcessFromNetwork');
  world.engine.stopTunnel('crashed');
  await pass(0);
  // The loss of the tunnel starts no episode by itself: the state stays "connected" until some
  // trigger leads to a check. What happens at once is the unbinding, without which the app's own
  // requests would go on into a network that no longer exists.
  expect([reconnectManager.state, unbind.mock.calls.length]).toEqual(['connected', 1]);
  await world.expectCleanEnd();
});

describe('the network', () => {
  test('a handover opens the grace window, forgives the legs, and only checks a tunnel that holds', async () => {
    const world = await superviseTunnel();
    await recordOutboundFailure('trojan', 1);
    for (const latencyMs of [6_000, 6_000, 6_000]) recordSlowProxySample('trojan', latencyMs);
    const box = native.box as Required<NonNullable<typeof native.box>>;
    const [bind, unbind] = [jest.spyOn(box, 'bindProcessToVpnNetwork'), jest.spyOn(box, 'unbindProcessFromNetwork')];
    goOffline();
    // Losing the network does not open the window; the arrival of the next one does.
    expect(reconnectManager.isInNetworkHandoverGraceWindow()).toBe(false);

    goOnline('cellular');
    // Read in the same tick as the change: the tunnel does not count as connected until the check
    // has proven it on the new network.
    expect(connectionManager.isCurrentlyConnected()).toBe(false);
    // The window lasts 8,000 ms: open at 7,999, shut one millisecond later.
    await pass(7_999);
    expect(reconnectManager.isInNetworkHandoverGraceWindow()).toBe(true);
    await pass(1);
    expect(reconnectManager.isInNetworkHandoverGraceWindow()).toBe(false);
    expect(world.states).toEqual(['detecting', 'connected']);
    // The process leaves the tunnel's network once for the check, and is bound again once after
    // it.
    expect([unbind.mock.calls.length, bind.mock.calls.length]).toEqual([1, 1]);
    expect([...getBannedOutboundsSync(), ...getDroppedSlowProxiesSync()]).toEqual([]);
    expect(connectionManager.isCurrentlyConnected()).toBe(true);
    // The check ran outside an episode, so there was nothing to restore, and `setConnected` tells
    // nothing.
    expect(world.told.onTunnelRestored).not.toHaveBeenCalled();
    await world.expectCleanEnd();
  });

  // The second change comes 2,000 ms after the first. An answer that takes 1 ms has ended the
  // first check by then; one that takes 2,500 ms has not. The tunnel dies just before the second
  // change, so a supervisor that let the running check stand for both could miss it.
  test.each([
    ['over', 1],
    ['under way', 2_500],
  ])('a second change is checked too, when the last check is %s', async (_, answerMs) => {
    const world = await superviseTunnel();
    const late = { delayMs: answerMs, after: true, times: 1 };
    for (const { url } of CONNECTED_SERVICES) world.service.faults.set(new URL(url).origin, late);
    goOnline('cellular');
    await pass(2_000);
    world.engine.killTunnels(1);
    goOnline('wifi');
    await pass(60_000);
    expect([world.reopens(), reconnectManager.state]).toEqual([1, 'connected']);
    await world.expectCleanEnd();
  });

  test('no attempt is spent while it is lost, and its return brings the tunnel back', async () => {
    const world = await superviseTunnel();
    world.engine.stopTunnel();
    world.engine.playNext('boxOpen', { fails: 'sing_box_dial_error' }, { fails: 'sing_box_dial_error' });
    goOnline('cellular');
    // Two opens fail, and the network goes as the third attempt is told. Had attempts gone on
    // during the minute without a network, they would have been used up before it came back.
    await passUntil(() => world.told.onAttemptChange.mock.calls.length === 3);
    goOffline();
    await pass(60_000);
    expect([reconnectManager.state, world.reopens()]).toEqual(['reconnecting', 0]);
    goOnline('cellular');
    await reach('connected', 5_000);
    await world.expectCleanEnd();
  });

  // The request for a ticket stalls, so the first attempt does not end by itself in time. It has
  // to let go when the change supersedes it, or the next one could not connect within 5 s. The
  // reconnect is told with the trigger of the later attempt, not with that of the DNS.
  test('a handover during a slow ticket does not leave the next attempt locked out', async () => {
    const world = await superviseTunnel();
    world.engine.stopTunnel();
    world.service.faults.set(ROUTES.ticket, { transport: 'stall', times: 1 });
    reconnectManager.requestDnsDeathReconnect();
    await pass(2_000);
    goOnline('cellular');
    await reach('connected', 5_000);
    expect(world.told.onReconnect.mock.calls).toEqual([[0, 'network_change']]);
    await world.expectCleanEnd();
  });
});

// The engine goes on with its open or close after the run has been cut off at 4 s. The next run
// outwaits it, for up to 30 s, which covers the 12 s and the 5 s played here. Without that wait,
// it could judge a tunnel that is about to be taken down, or open a second one beside the first.
// Hence exactly one reopen in each case.
test.each([
  ['the tunnel that it brings up is kept', 'boxOpen', { delayMs: 12_000 }],
  ['after its failure the next one follows', 'boxOpen', { delayMs: 12_000, fails: 'sing_box_dial_error' }],
  ['the tunnel that it takes down is opened again', 'boxClose', { delayMs: 5_000 }],
] as const)('an attempt that a change of network has overtaken is waited for: %s', async (_, operation, play) => {
  const world = await superviseTunnel();
  world.engine.playNext(operation, play);
  reconnectManager.requestDnsDeathReconnect();
  await pass(4_000);
  goOnline('cellular');
  await reach('connected', 30_000);
  await pass(10_000);
  expect([world.reopens(), world.nodes()]).toEqual([1, everywhere(201)]);
  await world.expectCleanEnd();
});

describe('a dead spot', () => {
  /** Neither the service nor any server is in reach. */
  async function crossDeadSpot({ service, engine, plain }: SupervisedWorld, enter: () => void): Promise<void> {
    // Both faults must be in place before `enter` raises the event. Afterwards `comeBack` lifts
    // the one and `killNodes` without arguments the other.
    const comeBack = service.faults.set('/*', { transport: 'refused' });
    engine.killNodes(...plain.nodes.list.map(({ ip }) => ip));
    enter();
    await pass(300_000);
    comeBack();
    engine.killNodes();
  }

  test('in which the user looks at the app costs him neither his server nor the tunnel', async () => {
    const world = await superviseTunnel();
    world.engine.aliveBeat('healthy');
    changeAppState('background');
    await pass(60_000);
    await crossDeadSpot(world, () => changeAppState('active'));
    await pass(60_000);
    expect([reconnectManager.state, world.nodes()]).toEqual(['connected', everywhere(201)]);
    // Five minutes of failures would be ample to condemn a server, as three in a row are enough.
    // An outage is not among the failures that `Tally` counts, because no node has been tried.
    expect(world.told.onNodeDown).not.toHaveBeenCalled();
  });

  test('in a pocket does not end the renewal of a tunnel that outlives it', async () => {
    const world = await superviseTunnel();
    world.plain.tickets.terms.lifeMs = 3_600_000;
    // Connects again so that the tunnel runs on a ticket with the new life of one hour. The two
    // hours that pass after the dead spot outlast that ticket, so a tunnel that still carries
    // proves that it has been renewed.
    await world.connect(201);
    changeAppState('background');
    await pass(60_000);
    await crossDeadSpot(world, () => goOnline('cellular'));
    await pass(2 * 3_600_000);
    expect([reconnectManager.state, world.engine.way()?.carries]).toEqual(['connected', true]);
  });
});

describe('in a pocket, where timers stand still', () => {
  const CHANGES: Record<string, (world: SupervisedWorld) => unknown> = {
    'a change of network': ({ engine }) => {
      engine.killTunnels(1);
      goOnline('cellular');
    },
    'the second of two changes': async ({ engine }) => {
      goOnline('cellular');
      // Gives the first check 2 s before the tunnel dies, so that it takes the second change to
      // find that out.
      await pass(2_000);
      engine.killTunnels(1);
      goOnline('wifi');
    },
    'a way without a network': async ({ engine, timers }) => {
      engine.stopTunnel();
      engine.play('boxOpen', { fails: 'sing_box_dial_error' });
      goOnline('cellular');
      await pass(1_000);
      goOffline();
      await pass(600_000);
      // Ten minutes without a network are spent with the timers frozen: the supervisor waits for
      // the change itself and does not keep the phone awake to ask for it.
      expect([reconnectManager.state, timers.isFrozen()]).toEqual(['reconnecting', true]);
      // The opens have been failing on every try since `play`; this ends it before the network
      // returns.
      engine.reset();
      goOnline('cellular');
    },
  };

  test.each(Object.entries(CHANGES))('a tunnel that %s has cost comes back, and the phone sleeps', async (_, change) => {
    const world = await superviseTunnel();
    changeAppState('background');
    await pass(60_000);
    await change(world);
    await pass(60_000);
    expect([reconnectManager.state, world.engine.way()?.carries]).toEqual(['connected', true]);
    // Work in the background needs a window in which timers run. Each has to be closed again, or
    // the phone would stay awake after the tunnel is back.
    expect([world.engine.timerWindows(), world.timers.isFrozen()]).toEqual([[], true]);
    await world.expectCleanEnd();
  });
});

describe('a check', () => {
  test('that ends an episode whose attempt it cut short tells that the tunnel is back', async () => {
    const world = await superviseTunnel();
    world.engine.stopTunnel();
    // The slow status keeps the attempt unfinished although the engine is already connected. The
    // change of network falls into that gap and cuts the attempt short, so its own `onReconnect`
    // is not told. The check that follows ends the episode, and `onTunnelRestored` has to speak
    // instead.
    world.engine.playNext('getStatus', { delayMs: 2_000 });
    reconnectManager.requestDnsDeathReconnect();
    await passUntil(() => world.reopens() === 1 && world.engine.state().status === 'connected');
    goOnline('cellular');
    await reach('connected');
    expect(world.told.onReconnect).not.toHaveBeenCalled();
    expect(world.told.onTunnelRestored.mock.calls).toEqual([[{ regionId: 201, nodeName: '香港 01' }]]);
  });

  test.each([
    ['a dead tunnel', 1, [[0, 'heartbeat']]],
    ['a tunnel that holds', 0, []],
  ])('follows three failed heartbeats on %s, and they go on', async (_, deadTunnels, reconnects) => {
    const world = await superviseTunnel();
    const beats = () => world.service.received(ROUTES.heartbeat).length;
    // Each is sent twice.
    world.service.faults.set(ROUTES.heartbeat, { status: 500, times: 6 });
    world.engine.killTunnels(deadTunnels);
    await pass(800_000);
    // Nothing may happen before the third failure; one or two failed beats lead to no check.
    expect(world.states).toEqual([]);
    await passUntil(() => world.states.at(-1) === 'connected');
    expect(world.told.onReconnect.mock.calls).toEqual(reconnects);
    const before = beats();
    await pass(1_200_000);
    // Twenty minutes must bring at least three more beats, whether the check reopened the tunnel
    // or merely confirmed it.
    expect(beats() - before).toBeGreaterThanOrEqual(3);
    await world.expectCleanEnd();
  });

  const otherExit = ({ plain }: SupervisedWorld, id: number) => void (plain.nodes.withId(id).exitIp = '198.51.100.9');
  const deadWithBeat = (beat: 'healthy' | 'no-mtu') => (world: SupervisedWorld) => {
    world.engine.aliveBeat(beat);
    world.engine.killTunnels(1);
  };

  // An exit other than the node's own speaks against the tunnel, but not on node 205, whose leg
  // does not tell its exit. Where no answer comes at all, the beat of the native service decides:
  // a healthy one is believed, one without an interface is not.
  test.each([
    ['another exit', 201, otherExit, 'reconnecting'],
    ['another exit on a leg whose exit is not told', 205, otherExit, 'connected'],
    ['no answer, and a native service that beats', 201, deadWithBeat('healthy'), 'connected'],
    ['no answer, and a beat without an interface', 201, deadWithBeat('no-mtu'), 'reconnecting'],
  ])('that finds %s', async (_, nodeId, arrange, state) => {
    const world = await superviseTunnel(nodeId);
    world.engine.testLegs({ 'vless-reality': 1 });
    arrange(world, nodeId);
    await pass(10_000);
    goOnline('cellular');
    // The verdict is the state that follows "detecting"; what the reconnect makes of it afterwards
    // does not matter here.
    await passUntil(() => world.states.length === 2);
    expect(world.states).toEqual(['detecting', state]);
  });

  // A request during a check is held, and `followState` drains it on "connected", which makes the
  // first reset. The request right after that is dropped, not queued: nothing is pending and the
  // count stays at 1. After 30 s the next one goes through at once and makes it 2.
  test('holds back a re-evaluation of the legs until it has passed; they are spaced', async () => {
    await superviseTunnel();
    const reset = jest.spyOn(vedo(), 'resetNetworkStack');
    goOnline('cellular');
    reconnectManager.requestUrltestReevaluate('outbound_banned');
    expect([reconnectManager.hasPendingUrltestReevaluate(), reset.mock.calls.length]).toEqual([true, 0]);
    await reach('connected');
    reconnectManager.requestUrltestReevaluate('slow_proxy_drop');
    expect([reconnectManager.hasPendingUrltestReevaluate(), reset.mock.calls.length]).toEqual([false, 1]);
    await pass(30_000);
    reconnectManager.requestUrltestReevaluate('slow_proxy_drop');
    expect(reset).toHaveBeenCalledTimes(2);
  });

  // The minute runs from the request that was accepted: refused at 59,999 ms, accepted at 60,000.
  // The refusal in between does not prolong it, and callers learn of it from the return value.
  test('is not made for dead DNS, which reconnects at most once a minute', async () => {
    const world = await superviseTunnel();
    expect(reconnectManager.requestDnsDeathReconnect()).toBe(true);
    await pass(59_999);
    expect(reconnectManager.requestDnsDeathReconnect()).toBe(false);
    expect(world.told.onReconnect.mock.calls).toEqual([[0, 'dns_death']]);
    await pass(1);
    expect(reconnectManager.requestDnsDeathReconnect()).toBe(true);
  });
});

describe('a return to the foreground', () => {
  // Depends on the wording of the log: a message that no longer ends in "resume repair" leaves
  // this list empty.
  const levels = () =>
    jest
      .mocked(logApp)
      .mock.calls.flatMap(([, text, data]) =>
        text.endsWith('resume repair') ? [(data as { level: string }).level] : [],
      );

  // Kills the tunnel and lets the named native call bring it back to life. Without a name neither
  // call helps, and a reopen is needed.
  const curedBy = (cure?: 'requestTunnelRepair' | 'resetNetworkStack') => (world: SupervisedWorld) => {
    world.engine.killTunnels(1);
    if (!cure) return;
    jest.spyOn(native.box as Required<NonNullable<typeof native.box>>, cure).mockImplementation(async () => {
      world.engine.killTunnels(0);
      return true;
    });
  };

  // The levels are climbed one by one until a check succeeds. L0 is the native repair, L1 the new
  // URL test and L3 the reopen, which costs the user his connections for a moment. With no tunnel
  // to repair, the first two are skipped.
  test.each([
    ['a healthy tunnel', () => undefined, ['none'], 0],
    ['one that the native repair cures', curedBy('requestTunnelRepair'), ['L0'], 0],
    ['one that a new URL test cures', curedBy('resetNetworkStack'), ['L0', 'L1'], 0],
    ['one that neither cures', curedBy(), ['L0', 'L1', 'L3'], 1],
    ['none', (world: SupervisedWorld) => world.engine.stopTunnel(), ['L3'], 1],
  ])('that finds %s', async (_, meanwhile, climbed, reopens) => {
    const world = await superviseTunnel();
    changeAppState('background');
    await pass(60_000);
    expect(reconnectManager.state).toBe('connected');
    meanwhile(world);
    changeAppState('active');
    await pass(40_000);
    expect([levels(), world.reopens(), reconnectManager.state]).toEqual([climbed, reopens, 'connected']);
    expect(world.nodes()).toEqual(everywhere(201));
    await world.expectCleanEnd();
  });

  // After a change of network a healthy beat is believed when no answer comes. Here it must not
  // be, or the user would stay on a dead server with the app open before him. The supervisor has
  // to move on to node 202.
  test('leaves a dead server although the native service calls itself healthy', async () => {
    const world = await superviseTunnel();
    world.engine.aliveBeat('healthy');
    world.engine.killNodes(world.plain.nodes.withId(201).ip);
    changeAppState('background');
    await pass(60_000);
    changeAppState('active');
    await pass(150_000);
    expect([reconnectManager.state, world.nodes()]).toEqual(['connected', everywhere(202)]);
    await world.expectCleanEnd();
  });

  test('renews a ticket that ran out meanwhile before it repairs', async () => {
    const world = await superviseTunnel();
    world.plain.tickets.terms.lifeMs = 60_000;
    await world.connect(201);
    // The engine's own answer to an expired ticket is not under test.
    vedo().setMemberStaleTicketHandler(() => undefined);
    changeAppState('background');
    // The ticket lives 60 s and the app is away for 90 s. On the old ticket no repair could
    // succeed, so the climb would end in a reopen. With the ticket renewed first, L0 is enough and
    // the state does not pass through "reconnecting".
    await pass(90_000);
    changeAppState('active');
    await pass(20_000);
    // Taken back before the expectations, so that one that fails does not leave the handler to
    // later tests.
    vedo().setMemberStaleTicketHandler(null);
    expect([levels(), world.states]).toEqual([['L0'], ['detecting', 'connected']]);
    expect(world.engine.way()?.carries).toBe(true);
  });

  test('always leads out of "suspended", however soon it follows the last', async () => {
    const world = await superviseTunnel();
    world.engine.play('getNativeVpnAliveState', { fails: { message: 'no answer' } });
    // The second return comes 2 s after the first. Were it skipped as too soon, the state would
    // stay at "suspended".
    for (const state of ['background', 'active', 'background', 'active']) {
      changeAppState(state);
      await pass(1_000);
    }
    expect(world.states).toEqual(['suspended', 'detecting', 'connected', 'suspended', 'detecting', 'connected']);
    await world.expectCleanEnd();
  });
});

describe("another app's VPN", () => {
  const leave = () => changeAppState('background');
  const comeBack = () => changeAppState('active');
  // The reason matters: "revoked" means that the system has given the phone's VPN to another app.
  // A supervisor that reconnected would take it back against the user's choice.
  const takePhone = ({ engine }: SupervisedWorld) => engine.stopTunnel('revoked');

  const OCCASIONS: Record<string, (world: SupervisedWorld) => unknown> = {
    'a return to the app': async (world) => {
      leave();
      takePhone(world);
      await pass(60_000);
      comeBack();
    },
    'a change of network in a pocket': async (world) => {
      leave();
      takePhone(world);
      goOnline('cellular');
    },
    'a reconnect that was under way': async (world) => {
      world.engine.stopTunnel();
      world.engine.playNext('boxOpen', { fails: 'sing_box_dial_error', delayMs: 2_000 });
      goOnline('cellular');
      await pass(2_500);
      leave();
      takePhone(world);
    },
  };

  test.each(Object.entries(OCCASIONS))('keeps the phone through %s, until the user taps', async (_, play) => {
    const world = await superviseTunnel();
    const box = native.box as Required<NonNullable<typeof native.box>>;
    const bind = jest.spyOn(box, 'bindProcessToVpnNetwork');
    const unbind = jest.spyOn(box, 'unbindProcessFromNetwork');
    await play(world);
    await pass(120_000);
    // The order of calls is counted across all mocks, so the two can be compared. The last call
    // must be an unbind, or the app's own requests would stay tied to a tunnel that is gone. A
    // method that was not called counts as 0.
    const [lastBind = 0, lastUnbind = 0] = [bind, unbind].map(({ mock }) => mock.invocationCallOrder.at(-1));
    expect(lastUnbind).toBeGreaterThan(lastBind);
    // A second round of triggers, after the supervisor has given way: neither the network nor the
    // return may revive it. A connect by hand does, as the next lines show.
    leave();
    goOnline('wifi');
    comeBack();
    await pass(20_000);
    expect([world.reopens(), reconnectManager.state, world.nodes().backend]).toEqual([0, 'idle', null]);
    expect(world.told.onReconnectFailed).not.toHaveBeenCalled();
    await world.connect(201);
    expect(world.nodes()).toEqual(everywhere(201));
    await world.expectCleanEnd();
  });
});

test('a connection that was given up is looked at again when the user comes back', async () => {
  const world = await superviseTunnel();
  world.engine.aliveBeat('no-mtu');
  // More dead tunnels than an episode opens, so each reopen fails its check until the episode ends
  // in "failed".
  world.engine.killTunnels(99);
  goOnline('cellular');
  await reach('failed');
  changeAppState('background');
  // The tunnel recovers unseen in the background. "failed" must not be final: the return to the
  // app leads to another look.
  world.engine.killTunnels(0);
  world.engine.aliveBeat('healthy');
  await pass(60_000);
  changeAppState('active');
  await pass(30_000);
  expect([reconnectManager.state, world.engine.way()?.carries]).toEqual(['connected', true]);
  await world.expectCleanEnd();
});

describe('a login page', () => {
  const portal = ({ engine }: SupervisedWorld, action: string) =>
    engine.marker(CAPTIVE_ACTION_TAG, { action, state: 'confirmed_portal' });

  // The app goes and returns while the pause still lasts. Neither may leave the supervisor deaf to
  // the change of network that follows the end of the pause.
  test('whose page the user leaves open in the background does not put the supervisor to sleep', async () => {
    const world = await superviseTunnel();
    portal(world, 'pause_request');
    await pass(3_000);
    changeAppState('background');
    await pass(10_000);
    changeAppState('active');
    await pass(3_000);
    portal(world, 'resume_giveup');
    goOnline('cellular');
    await pass(20_000);
    expect([reconnectManager.state, world.engine.way()?.carries]).toEqual(['connected', true]);
  });

  test('whose pause the phone has given up leaves a tunnel that the next return brings back', async () => {
    const world = await superviseTunnel();
    portal(world, 'pause_request');
    await pass(3_000);
    changeAppState('background');
    // The pause ends while the app is in the background, with the tunnel down. It is the return
    // that has to bring it back, on the same node.
    portal(world, 'resume_giveup');
    await pass(60_000);
    changeAppState('active');
    await pass(10_000);
    expect([reconnectManager.state, world.engine.way()?.carries]).toEqual(['connected', true]);
    expect(world.nodes()).toEqual(everywhere(201));
    await world.expectCleanEnd();
  });

  test('that the user leaves unanswered brings no tunnel on the ticket whose place it has cost, and no blame on his server', async () => {
    const world = await superviseTunnel();
    portal(world, 'pause_request');
    await pass(3_000);
    portal(world, 'resume_giveup');
    const comeBack = world.service.faults.set(ROUTES.ticket, { status: 503 });
    goOnline('cellular');
    await reach('failed');
    // The pause has cost the device its place, so the old ticket must not be used for a reopen. As
    // no new one is to be had, the episode fails with the tunnel down.
    expect([world.reopens(), world.nodes().backend]).toEqual([0, null]);
    comeBack();
    // The service is back, and a further report of the network is enough to start again. The
    // failures before it were the service's, so node 201 is kept and not marked as down.
    changeNetwork({ isConnected: true });
    await reach('connected', 30_000);
    expect([world.nodes(), world.told.onNodeDown.mock.calls]).toEqual([everywhere(201), []]);
    await world.expectCleanEnd();
  });

  test('on which the user logs in with the browser gives him his tunnel back, though the network is late', async () => {
    const world = await superviseTunnel();
    // The reconnect that has met the page ends with the pause.
    world.engine.stopTunnel();
    reconnectManager.requestDnsDeathReconnect();
    portal(world, 'pause_request');
    await pass(3_000);
    changeAppState('background');
    await pass(200_000);
    // The user has logged in, but the service still refuses tickets for the 20 s after the resume
    // and for 6 s more in the foreground. The resume has to keep trying and may not report a
    // failure meanwhile.
    const comeBack = world.service.faults.set(ROUTES.ticket, { status: 503 });
    portal(world, 'resume_request');
    await pass(20_000);
    changeAppState('active');
    await pass(6_000);
    comeBack();
    await pass(10_000);
    expect([reconnectManager.state, world.engine.way()?.carries]).toEqual(['connected', true]);
    expect(world.told.onReconnectFailed).not.toHaveBeenCalled();
    await world.expectCleanEnd();
  });

  test('holds the attempts back until it has gone', async () => {
    const world = await superviseTunnel();
    portal(world, 'portal_confirmed');
    world.engine.killTunnels(1);
    goOnline('cellular');
    await pass(30_000);
    // While the page stands, a dead tunnel leads to no attempt, since opening one would shut the
    // user out of the page. Once it is cleared, the reconnect follows by itself, and once.
    expect(world.told.onAttemptChange).not.toHaveBeenCalled();
    portal(world, 'portal_cleared');
    await pass(30_000);
    expect(world.told.onReconnect).toHaveBeenCalledTimes(1);
  });

  test('met in an episode does not make the dead tunnel count as connected', async () => {
    const world = await superviseTunnel();
    world.engine.stopTunnel();
    reconnectManager.requestDnsDeathReconnect();
    portal(world, 'portal_confirmed');
    goOnline('cellular');
    await reach('failed');
    // The second "detecting" comes from the change of network and leads to nothing because of the
    // page. It has to fall back to "reconnecting", where it came from; "connected" would declare a
    // stopped tunnel to be working.
    expect(world.states).toEqual(['detecting', 'reconnecting', 'detecting', 'reconnecting', 'failed']);
    portal(world, 'portal_cleared');
    await reach('connected', 30_000);
    await world.expectCleanEnd();
  });

  test('is not shut out again by an attempt under way, and the resume ends the episode', async () => {
    const world = await superviseTunnel();
    world.engine.playNext('boxOpen', { delayMs: 5_000 });
    reconnectManager.requestDnsDeathReconnect();
    // The pause falls into the open, which takes 5 s. `Run.openUnlessUnwanted` asks for the pause
    // again once the open returns and takes the tunnel down, so that the login page stays in
    // reach.
    await pass(4_000);
    portal(world, 'pause_request');
    await pass(30_000);
    expect([captivePortalState.getPhase(), world.engine.state().status]).toEqual(['paused', 'disconnected']);

    portal(world, 'resume_request');
    await pass(200_000);
    // The episode stays open through the pause, and the resume ends it: a single "connected", and
    // `onTunnelRestored` told once.
    expect(world.states).toEqual(['detecting', 'reconnecting', 'connected']);
    expect(world.told.onTunnelRestored).toHaveBeenCalledTimes(1);
    expect(world.nodes()).toEqual(everywhere(201));
    await world.expectCleanEnd();
  });

  test('whose end is not told does not end the heartbeats', async () => {
    const world = await superviseTunnel();
    const beats = () => world.service.received(ROUTES.heartbeat).length;
    portal(world, 'portal_confirmed');
    world.engine.killTunnels(1);
    // Each is sent twice.
    world.service.faults.set(ROUTES.heartbeat, { status: 500, times: 6 });
    // Three beats by hand spare the wait for the regular ones. Each fails twice, which uses up the
    // six faults and calls for a check while the page is still held to be there.
    for (let beat = 0; beat < 3; beat += 1) {
      void connectionManager.refreshHeartbeat();
      await pass(5_000);
    }
    await pass(25_000);
    world.engine.killTunnels(0);
    await pass(700_000);
    const before = beats();
    await pass(1_200_000);
    // No `portal_cleared` has come, yet the beats must have resumed, or the device could lose its
    // place under a working tunnel.
    expect(beats() - before).toBeGreaterThanOrEqual(3);
    await world.expectCleanEnd();
  });

  test('whose resume overlaps a change of network is followed by a check', async () => {
    const world = await superviseTunnel();
    portal(world, 'pause_request');
    await pass(5_000);
    world.engine.killTunnels(1);
    // Both arrive in the same tick, on a tunnel that is already dead. The resume may not swallow
    // the change of network: without a check after it, nobody would find the tunnel dead.
    portal(world, 'resume_request');
    goOnline('cellular');
    await pass(30_000);
    expect([reconnectManager.state, world.engine.way()?.carries]).toEqual(['connected', true]);
    await world.expectCleanEnd();
  });

  test('does not refuse the connect after a stop', async () => {
    const world = await superviseTunnel();
    portal(world, 'pause_request');
    await passUntil(() => captivePortalState.getPhase() === 'paused');
    // Ends the supervision in the middle of the pause. The pause must end with it, as a connect
    // that still found the phone paused would be refused.
    await world.expectCleanEnd();
    await world.connect(202);
    expect(world.nodes()).toEqual(everywhere(202));
  });
});

test("the engine's markers are relayed once, also after a second start, but for the start's own", async () => {
  const world = await superviseTunnel();
  // The second start would double the count if the listener of the first were still attached. The
  // other tag stays at 0, because the start itself sees to it.
  await world.connect(202);
  const tags = ['sprint29-a1-domain-resolver', 'android-box-start-phase-timing'];
  const before = tags.map(getFireMarkerCount);
  tags.forEach((tag) => world.engine.marker(tag));
  expect(tags.map((tag, at) => getFireMarkerCount(tag) - (before[at] ?? 0))).toEqual([1, 0]);
  await world.expectCleanEnd();
});

test('four failures of one leg within half a minute are reported, once a minute', async () => {
  await superviseTunnel();
  const fail = (tag: string, times: number) => {
    for (let time = 0; time < times; time += 1) reconnectManager.noteNativeLegFailure(tag, 'rst');
  };
  fail('unknown', 4);
  fail('hy2', 3);
  fail('trojan', 3);
  // Pushes the first three failures of 'trojan' out of the window of 30 s, so they do not add to
  // the next six. Of those the fourth is reported, with the count 4 in its code, and the last two
  // fall into the quiet minute. After 60 s four more make the second report. Three of 'hy2' are
  // too few, and four of 'unknown' lead to no report.
  await pass(30_001);
  fail('trojan', 6);
  await pass(60_000);
  fail('trojan', 4);
  const storm = {
    nodeId: 201,
    eventType: 'fallback_switch',
    protocol: 'trojan',
    errorCode: 'native_leg_rst_storm_rst_4',
  };
  expect(jest.mocked(reportConnectivity).mock.calls).toEqual([[storm], [storm]]);
});
