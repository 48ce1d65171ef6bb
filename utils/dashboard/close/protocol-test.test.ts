/*
 * Checks who may touch the phone's tunnel while a protocol test runs in the place of the member's
 * connection. Once the test has taken the tunnel, taps, network changes, renewals and a new screen
 * must leave it alone, and the member's connection does not come back by itself. A test that fails
 * while still building its config has taken nothing, so the connection stays and the work that
 * stood back follows.
 */
import {
  connectDashboard,
  FIRST_NODE,
  MINUTE,
  moveTo,
  type ConnectedDashboard,
} from '@/tests/fixtures/connected-dashboard';
import { pass } from '@/tests/fixtures/dashboard';
import { changeAppState } from '@/tests/platform/app-state';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { sleep } from '@/utils/common/clock';
import {
  isIsolatedTestInFlight,
  runIsolatedDiagnosticTest,
  type IsolatedTestParams,
} from '@/utils/diagnostics/isolated-test';

let screen: ConnectedDashboard;

afterEach(() => screen.leave());

function startTest(params: Partial<IsolatedTestParams> = {}) {
  const { buildDiagnosticBaseConfig: buildBaseConfig } = screen.actions.diagnose;
  // The given params come last, so a test can put in a buildBaseConfig that is slow or fails.
  return runIsolatedDiagnosticTest({ protocol: 'trojan', nodeId: FIRST_NODE, buildBaseConfig, ...params });
}

/** The sites answer slowly, so that the test's tunnel stays up for some seconds. */
async function duringProbe() {
  // The sites take four seconds and two have passed on return, so the caller starts in the middle
  // of the probe.
  screen = await connectDashboard();
  screen.service.faults.set('outside', { delayMs: 4_000 });
  const result = startTest();
  await pass(2_000);
  expect([isIsolatedTestInFlight(), screen.engine.way()?.leg]).toEqual([true, 'trojan']);
  // Wrapped in an object because an async function that returns a bare promise waits for it, and
  // the test would be over before the caller could disturb it.
  return { result };
}

test.each<[string, () => unknown, string[]]>([
  ['a tap on connect', () => screen.actions.connect.handleKeloConnect(), ['VPN 操作进行中，请稍候']],
  ['a change of network', () => moveTo('cellular'), []],
  ['a call for a new ticket', () => screen.actions.ticket.performMemberTicketRefresh('invalid'), []],
  ['a return to the app', () => ['background', 'active'].forEach(changeAppState), []],
])('%s leaves the test its tunnel, and nothing brings one back afterwards', async (_, disturb, toasts) => {
  const { result } = await duringProbe();
  disturb();
  await pass(1_500);
  expect([screen.engine.way()?.leg, screen.store.get().isVpnConnected]).toEqual(['trojan', false]);
  // Long enough for a renewal or retry left behind to show itself. The one reopen counted below is
  // the test's own tunnel.
  await pass(40 * MINUTE);
  expect([(await result).ok, screen.reopens(), screen.toasts]).toEqual([true, 1, toasts]);
  screen.expectDown();
  screen.actions.connect.handleKeloConnect();
  await pass(10_000);
  expect(screen.store.get().isVpnConnected).toBe(true);
});

test("a new screen does not take the test's tunnel for the member's", async () => {
  await duringProbe();
  // The new screen finds an open tunnel in the engine and must not show it as a connection.
  screen.closeScreen();
  screen.openScreen();
  await pass(1_500);
  expect([screen.engine.way()?.leg, screen.store.get().isVpnConnected]).toEqual(['trojan', false]);
});

test.each(['renewal', 'connect'])('a %s that began before the test does not open over it', async (road) => {
  screen = await connectDashboard();
  const { close, connect, ticket } = screen.actions;
  // A connect needs the tunnel down first; a renewal needs it up.
  if (road === 'connect') await Promise.all([close.handleUserDisconnect(), pass(1_000)]);
  // The ticket arrives after three seconds and the test starts after half a second, so the older
  // run gets its ticket when the tunnel is no longer its own.
  screen.service.faults.set(TICKET_ROUTE, { delayMs: 3_000, times: 1 });
  screen.service.faults.set('outside', { delayMs: 4_000 });
  void (road === 'connect' ? connect.handleStart() : ticket.performMemberTicketRefresh('invalid'));
  await pass(500);
  void startTest();
  await pass(2 * MINUTE);
  expect(screen.reopens()).toBe(1);
  screen.expectDown();
});

test('a test that fails early leaves the connection as it was, and the renewal that stood back follows', async () => {
  // Tickets live four minutes. The test starts at one minute and fails at three, which leaves the
  // renewal the last minute before expiry.
  screen = await connectDashboard((service) => void (service.state.tickets.terms.lifeMs = 4 * MINUTE));
  await screen.passUntil(MINUTE);
  const result = startTest({ buildBaseConfig: () => sleep(2 * MINUTE).then(() => Promise.reject(new Error('late'))) });
  await pass(2 * MINUTE - 1);
  expect(screen.reopens()).toBe(0);
  await screen.passUntil(4.5 * MINUTE);
  expect([(await result).reason, screen.engine.expiredTicketMs()]).toEqual(['base-config-build-failed', 0]);
  screen.expectUpOn(FIRST_NODE);
});

test.each([
  ['goes on for a while', 5_000],
  ['ends at once', 200],
])('a change of network is followed after a test that %s and fails early', async (_, failsAfterMs) => {
  screen = await connectDashboard();
  void startTest({ buildBaseConfig: () => sleep(failsAfterMs).then(() => Promise.reject(new Error('reset'))) });
  moveTo('cellular');
  // Stops one millisecond before the test fails: up to then the change of network has to wait.
  await pass(failsAfterMs - 1);
  expect(screen.reopens()).toBe(0);
  await pass(MINUTE);
  expect(screen.reopens()).toBe(1);
  screen.expectUpOn(FIRST_NODE);
});

test('a test goes on in the background, or the phone would stay on a tunnel that carries nothing', async () => {
  screen = await connectDashboard();
  // Sites that never answer leave the test to end by its own time limits, which must also run in
  // the background.
  screen.service.faults.set('outside', { transport: 'stall' });
  void startTest();
  await pass(2_000);
  changeAppState('background');
  await pass(2 * MINUTE);
  screen.expectDown();
});

test('a tunnel that the test could not close is shown, so that the member can', async () => {
  const { result } = await duringProbe();
  // Fails just the next close, which is the test's attempt to take its own tunnel down.
  screen.engine.playNext('boxClose', { fails: 'busy' });
  await pass(MINUTE);
  expect([(await result).reason, screen.store.get().isVpnConnected]).toEqual(['restore-failed', true]);
});
