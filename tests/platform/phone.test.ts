/*
 * Runs the app's tunnel and timer code against a simulated engine and a played service, on fake
 * timers that freeze in the background. Every test gets its own timers, service and engine, built
 * in that order because the engine asks the service's tickets whom to admit. The tunnel tests then
 * sign in, build a profile, open it and judge the result by the bytes that arrive and the way the
 * engine reports. Time moves only through `pass`.
 */
import { VEdo } from '@/libs/vedo';
import { playService, type PlayedService } from '@/tests/fixtures/played-service';
import { signIn } from '@/tests/fixtures/signed-in-member';
import { systemClock } from '@/utils/common/clock';
import { buildMemberProfile } from '@/utils/member-connection/connect';
import { provideEngine, vedo } from '@/utils/tunnel/engine';
import {
  claimRenewWake,
  openTimerWindow,
  registerTimerWindowHeadlessTask,
  scheduleRenewWake,
} from '@/utils/tunnel/timer-window';
import { changeAppState } from './app-state';
import { native } from './native-modules';
import { newPhone, startSimulatedEngine } from './simulated-engine';
import { startPhoneTimers } from './timers';

const NO_PLAN = { validUntil: null, freeTraffic: [] };

/**
 * The async form also lets promises settle between timers, which work that awaits and then arms
 * another timer needs.
 */
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);

let timers: ReturnType<typeof startPhoneTimers>;
let service: PlayedService;
let engine: ReturnType<typeof startSimulatedEngine>;

beforeEach(() => {
  timers = startPhoneTimers();
  // The app state is shared by the tests, and one of them ends in the background.
  changeAppState('active');
  service = playService();
  engine = startSimulatedEngine(newPhone(), service.state.tickets);
  registerTimerWindowHeadlessTask();
});
afterEach(() => jest.useRealTimers());

describe('in the background', () => {
  test('timers stand still, and those that fell due fire once at the return', async () => {
    const fired: string[] = [];
    systemClock.setTimer(() => fired.push('timer'), 2_000);
    const interval = setInterval(() => fired.push('interval'), 1_000);
    const cleared = setTimeout(() => fired.push('cleared'), 500);
    changeAppState('background');
    // The interval falls due 60 times here, but its handle is kept only once among the overdue.
    // Stopping half a second before the next tick keeps that tick out of the return.
    await pass(60_500);
    // This one is already overdue; clearing must still keep it from firing at the return.
    clearTimeout(cleared);
    expect(fired).toEqual([]);
    expect(timers.left()).toEqual([expect.stringContaining('2000 ms < utils/common/clock'), '1000 ms']);

    changeAppState('active');
    await pass(1);
    clearInterval(interval);
    // The interval comes first because it fell due at 1 s and the timer at 2 s; later ticks do not
    // move it back.
    expect([fired, timers.left()]).toEqual([['interval', 'timer'], []]);
  });

  test('a renew wake gives them a moment, and a window as long as it is open and held', async () => {
    const woken = jest.fn();
    const fireAtMs = Date.now() + 60_000;
    claimRenewWake('owner', woken);
    scheduleRenewWake(fireAtMs);
    changeAppState('background');
    expect([engine.renewWakeAt(), timers.isFrozen()]).toEqual([fireAtMs, true]);
    await pass(60_000);
    // The wake has been used up, and its headless task holds the timers awake although the app is
    // still in the background.
    expect([woken.mock.calls, engine.renewWakeAt(), timers.isFrozen()]).toEqual([[[fireAtMs]], null, false]);
    await pass(10_000);
    expect(timers.isFrozen()).toBe(true);

    const window = openTimerWindow('closed', 30_000);
    await pass(20_000);
    expect(timers.isFrozen()).toBe(false);
    window.close();
    expect(timers.isFrozen()).toBe(true);
    openTimerWindow('forgotten', 30_000);
    await pass(30_000);
    // A window that nobody closes stops holding the timers at its 30 s limit, but the engine still
    // lists it.
    expect([timers.isFrozen(), engine.timerWindows()]).toEqual([true, ['forgotten']]);
  });
});

describe('a tunnel on a ticket of the service', () => {
  const NODE = { nodeId: 103, address: '203.0.113.13' };
  const build = () => buildMemberProfile({ nodeId: NODE.nodeId, intent: 'manual' }, {}, 'global');

  async function open(profile: Parameters<VEdo['setProfile']>[0]): Promise<void> {
    await vedo().setProfile(profile, { nodeName: 'node' });
    // Opening and clock run side by side: the fake clock stands still by itself, so awaiting the
    // opening first could wait forever.
    await Promise.all([vedo().open(), pass(1_000)]);
  }

  // How much the downlink total grows in this time; 0 means that the tunnel carried nothing.
  async function bytesIn(ms: number): Promise<number> {
    const before = engine.state().downlinkTotal;
    await pass(ms);
    return engine.state().downlinkTotal - before;
  }

  beforeEach(async () => {
    provideEngine(new VEdo());
    await signIn();
    await vedo().initialize();
  });

  test('ends with its ticket, which the service may hand out twice', async () => {
    Object.assign(service.state.tickets.terms, { lifeMs: 60_000, sameTicket: true });
    const stale = jest.fn();
    vedo().setMemberStaleTicketHandler(stale);
    const first = await build();
    expect(engine.way()).toBeNull();
    await open(first.profile);
    // With the second spent opening, 59 of the ticket's 60 s are gone, so it still carries. The
    // service hands out the same ticket again, and one more second ends it.
    await pass(58_000);
    expect((await build()).ticket).toEqual(first.ticket);
    expect([engine.way()?.carries, engine.expiredTicketMs(), stale.mock.calls.length]).toEqual([true, 0, 0]);

    await pass(1_000);
    expect([await bytesIn(5_000), engine.way()?.carries, stale.mock.calls.length]).toEqual([0, false, 1]);
    await open((await build()).profile);
    expect(await bytesIn(5_000)).toBeGreaterThan(0);
    // Five seconds are the silent wait above; the rest falls within the reopening.
    expect(engine.expiredTicketMs()).toBe(5_350);
  });

  test.each<[string, (state: PlayedService['state']) => unknown]>([
    ['a withdrawn ticket', ({ tickets }) => tickets.withdraw()],
    ['a node that denies', ({ tickets }) => tickets.denyingNodes.add(NODE.nodeId)],
    [
      'a lost entitlement',
      ({ memberships, tickets }) =>
        tickets.connections().map(({ device }) => Object.assign(memberships.of(device.account), NO_PLAN)),
    ],
  ])('carries nothing after %s, and says why', async (_, deny) => {
    const denied = jest.fn();
    vedo().setMemberAuthzDeniedHandler(denied);
    // Another node's denial must not touch this tunnel, as the bytes below show before `deny`
    // runs.
    service.state.tickets.denyingNodes.add(NODE.nodeId + 1);
    await open((await build()).profile);
    expect(await bytesIn(10_000)).toBeGreaterThan(0);
    deny(service.state);
    // Gives the denial time to take hold, so that the next five seconds measure only what comes
    // after it.
    await pass(5_000);
    expect([await bytesIn(5_000), engine.way()?.carries]).toEqual([0, false]);
    // Testing the legs brings out the second source, 'urltest'; the set ignores how often each one
    // reported.
    engine.testLegs();
    expect(new Set(denied.mock.calls.map(([{ source }]) => source))).toEqual(new Set(['connection', 'urltest']));
  });

  test('goes round a dead leg, unless the profile has no other', async () => {
    const { profile } = await build();
    engine.testLegs({ hysteria2: 1, trojan: 'context deadline exceeded', 'sk6-direct': 'connection refused' });
    await open(profile);
    expect(engine.way()).toEqual({ leg: 'hysteria2', nodeAddress: NODE.address, carries: true });

    // Isolated to one leg, a profile has nothing to go round to: trojan and sk6-direct, given
    // errors above, stay the way but carry nothing.
    const carried = { 'vless-reality': true, hysteria2: true, trojan: false, 'sk6-direct': false };
    for (const [leg, carries] of Object.entries(carried)) {
      const isolated = vedo().buildIsolatedDiagnosticConfig(JSON.parse(profile), leg);
      await open(isolated.ok ? isolated.config : '');
      expect(engine.way()).toEqual({ leg, nodeAddress: NODE.address, carries });
    }
  });

  test('opens that overlap are counted', async () => {
    await open((await build()).profile);
    await open((await build()).profile);
    expect(engine.overlappedOpens()).toBe(0);
    // The helper awaits each opening, so its two never overlap. Here the native part is called
    // twice at once, and either call may reject without failing the test.
    await Promise.allSettled([native.box?.boxOpen?.(), native.box?.boxOpen?.(), pass(1_000)]);
    expect(engine.overlappedOpens()).toBe(1);
  });
});
