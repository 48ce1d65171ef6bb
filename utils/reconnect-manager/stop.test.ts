/*
 * Proves that a tunnel stays down once it has been stopped, whatever reconnect was under way. A
 * simulated engine and service are slowed down, a reconnect is begun, the fake clock is moved on,
 * and the stop falls into one of the waits. What counts afterwards is the engine's status, the
 * device's place at the backend and the callbacks told. The later tests turn to closes that fail,
 * attempts that outlive their supervisor, and stops from within a callback.
 */
import {
  endSupervision,
  everywhere,
  pass,
  settled,
  superviseTunnel,
  type SupervisedWorld,
} from '@/tests/fixtures/supervised-tunnel';
import { changeAppState } from '@/tests/platform/app-state';
import { changeNetwork } from '@/tests/platform/network-state';
import { ROUTES } from '@/tools/service/plain';
import { connectionManager } from '@/utils/connection-manager';
import { getFireMarkerCount } from '@/utils/fire-marker';
import { vedo } from '@/utils/tunnel/engine';
import { runTunnelOp } from '@/utils/tunnel/tunnel-op';
import { reconnectManager } from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn() } }));
jest.mock('@/utils/logs/report', () => ({ reportLogs: jest.fn(async () => null) }));
// The callback is dropped, so work put off until after interactions does not run in these tests.
jest.mock('@/platform/interactions', () => ({ afterInteractions: () => () => undefined }));
jest.mock('@/utils/connectivity-reporter', () => ({ reportConnectivity: jest.fn() }));

afterEach(endSupervision);

const SLOW_MS = 700;
const SLOW_OPERATIONS = ['getStatus', 'buildEngineProfile', 'setProfile', 'requestTunnelRepair'] as const;

/** Every wait is long enough for one of the stops to fall into it. */
function slowDown({ engine, service }: SupervisedWorld): void {
  for (const operation of SLOW_OPERATIONS) engine.play(operation, { delayMs: SLOW_MS });
  // Longer than a close takes, so that the tunnel comes up after the stop.
  engine.play('boxOpen', { delayMs: 2_400 });
  engine.conditions({ openMs: 0 });
  for (const route of [ROUTES.nodes, ROUTES.ticket, ROUTES.disconnect]) service.faults.set(route, { delayMs: SLOW_MS });
}

/** As the end of the allowance does: the supervisor is not told. */
async function closeOnly(): Promise<void> {
  // A close that fails throws here, and `disconnect` is then not reached: the device keeps its
  // place along with the tunnel.
  await runTunnelOp('close_terminal', () => vedo().close('quota_expired'), { waitMs: 0 });
  await connectionManager.disconnect();
}

const STOPS: Record<string, () => Promise<void>> = {
  'a stop': () => (reconnectManager.stop(), closeOnly()),
  'a bare close': closeOnly,
};

/** How each is set going, and how long it then takes. */
const ROADS: Record<string, [(world: SupervisedWorld) => unknown, number]> = {
  'a quick reconnect': [() => reconnectManager.requestDnsDeathReconnect(), 7_800],
  'a full reconnect': [({ engine }) => (engine.stopTunnel(), reconnectManager.escalateToNodeSwitch('test')), 8_400],
  'a re-emit': [
    () =>
      reconnectManager
        .reemitProfileAndReload({ forceProtocol: 'sk6-direct', disabledTags: ['trojan'], reason: 'test' })
        .catch(() => null),
    4_800,
  ],
  'a resume with a new ticket': [
    ({ engine }) => {
      // Moves the date without firing timers, so that the ticket has aged by seven hours when the
      // app returns.
      jest.setSystemTime(Date.now() + 7 * 3_600_000);
      engine.killTunnels(1);
      changeAppState('active');
    },
    6_000,
  ],
};

describe.each(Object.entries(ROADS))('%s', (_, [begin, lastsMs]) => {
  test.each(Object.entries(STOPS))(
    'is not able to undo %s at any of its waits',
    async (_, stop) => {
      let reopens = 0;
      // Each round stops 600 ms later in a fresh world: 7,800 ms makes 14 rounds, from 0 to 7,800.
      // A road that becomes slower needs a larger number, or its last waits go untested.
      for (let afterMs = 0; afterMs <= lastsMs; afterMs += 600) {
        const world = await superviseTunnel(205);
        vedo().setMemberStaleTicketHandler(() => undefined);
        slowDown(world);
        begin(world);
        await pass(afterMs);
        // Read before the stop, so that an open which finishes later is not counted.
        reopens = world.reopens();
        // Not awaited yet: the slowed calls finish only while the clock is moved on.
        const stopping = stop();
        await pass(60_000);
        await stopping;
        // `afterMs` is part of the comparison so that a failure names the moment of the stop.
        const left = { afterMs, status: world.engine.state().status, place: world.nodes().backend };
        expect(left).toEqual({ afterMs, status: 'disconnected', place: null });
        expect(world.told.onReconnectFailed).not.toHaveBeenCalled();
        await world.expectCleanEnd();
        endSupervision();
      }
      // The last stop came after the open, so none of the waits was left out.
      expect(reopens).toBe(1);
    },
    120_000,
  );
});

// The open takes 5 s and the stop comes 4 s in. As the close fails, it is left to
// `Run.openUnlessUnwanted` to find the supervision ended when the open returns, and to take the
// tunnel down.
test('a tunnel that comes up after a stop whose close failed is closed', async () => {
  const world = await superviseTunnel();
  world.engine.playNext('boxOpen', { delayMs: 5_000 });
  reconnectManager.requestDnsDeathReconnect();
  await pass(4_000);
  world.engine.playNext('boxClose', { fails: { message: 'busy' } });
  reconnectManager.stop();
  await expect(settled(closeOnly())).rejects.toThrow('busy');
  await pass(20_000);
  expect([world.reopens(), world.engine.state().status]).toEqual([1, 'disconnected']);
});

test('a tunnel that comes up after its supervisor was let go has nobody, and is closed', async () => {
  const world = await superviseTunnel();
  world.engine.playNext('boxOpen', { delayMs: 5_000 });
  reconnectManager.requestDnsDeathReconnect();
  await pass(4_000);
  // A connect by hand begins with this, and may then fail.
  reconnectManager.stop();
  await pass(10_000);
  expect([world.reopens(), world.engine.state().status]).toEqual([1, 'disconnected']);
});

// With 0 no reconnect is asked for and the close meets a quiet tunnel; with 4,000 it meets an
// attempt under way.
test.each([0, 4_000])('a close that fails, %i ms into a reconnect, leaves the tunnel its keeper', async (afterMs) => {
  const world = await superviseTunnel(205);
  if (afterMs) reconnectManager.requestDnsDeathReconnect();
  await pass(afterMs);
  world.engine.playNext('boxClose', { fails: { message: 'busy' }, delayMs: 3_000 });
  // The expectation is attached before the clock moves, or the rejection would go unhandled.
  const closing = expect(closeOnly()).rejects.toThrow('busy');
  await pass(1_000);
  changeNetwork({ type: 'cellular' });
  await pass(20_000);
  await closing;
  expect([reconnectManager.state, world.engine.way()?.carries]).toEqual(['connected', true]);
  // A later crash shows that the supervisor still keeps the tunnel, and has not merely left it
  // standing.
  world.engine.stopTunnel('crashed');
  changeNetwork({ type: 'wifi' });
  await pass(20_000);
  expect(world.engine.way()?.carries).toBe(true);
  await world.expectCleanEnd();
});

// The open of 20 s ends long after the connect to 202. Neither its success nor its missing consent
// may then be counted, told or acted on.
test.each([
  ['opens', { delayMs: 20_000 }],
  ['fails', { delayMs: 20_000, fails: 'vpn_consent_required' }],
])('an attempt that %s after the next connect leaves that one alone', async (_, play) => {
  const world = await superviseTunnel();
  world.engine.playNext('boxOpen', play);
  reconnectManager.requestDnsDeathReconnect();
  await pass(4_000);
  reconnectManager.stop();
  void closeOnly();
  await pass(2_000);
  await world.connect(202);
  world.states.length = 0;
  const classed = getFireMarkerCount('sprint51-connect-fail-class');

  await pass(60_000);
  expect([world.states, world.nodes()]).toEqual([[], everywhere(202)]);
  expect(getFireMarkerCount('sprint51-connect-fail-class')).toBe(classed);
  expect(world.told.onVpnConsentRequired).not.toHaveBeenCalled();
  await world.expectCleanEnd();
});

test.each(['onStateChange', 'onAttemptChange'] as const)(
  'a stop from within %s leaves nothing running',
  async (callback) => {
    const world = await superviseTunnel();
    // `followState` tells the callback as its last step, so a stop from in here has no later step
    // to undo it.
    world.told[callback].mockImplementation(() => reconnectManager.stop());
    reconnectManager.requestDnsDeathReconnect();
    changeNetwork({ type: 'cellular' });
    await pass(10_000);
    expect(reconnectManager.state).toBe('idle');
    expect(world.reopens()).toBe(0);
    await world.expectCleanEnd();
  },
);
