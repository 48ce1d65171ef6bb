/*
 * Plays engine trouble against a connected dashboard and checks what outlives it: the shown
 * tunnel, its renewal time, its probes and its place at the service. Each test gets a fresh
 * fixture, overrides single engine answers with play, lets time run with pass, and then compares
 * the store, the shown line or the requests sent.
 */
import { connectDashboard, FIRST_NODE, MINUTE, type ConnectedDashboard } from '@/tests/fixtures/connected-dashboard';
import { pass } from '@/tests/fixtures/dashboard';
import { changeAppState } from '@/tests/platform/app-state';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { getVpnProbeScope, isVpnProbeScopeActive } from '@/utils/probes/scope';
import { lineOf } from '../view/line';

let screen: ConnectedDashboard;

beforeEach(async () => {
  screen = await connectDashboard();
});
afterEach(() => screen.leave());

describe('an engine that restarts', () => {
  test('and knows of no tunnel for a while ends nothing that belongs to the one which its service keeps up', async () => {
    const wakeAt = screen.engine.renewWakeAt();
    screen.engine.play('getStatus', { answer: 'notInitialized' });
    // Leaving and coming back makes the presence code sync with retries while the engine still
    // answers notInitialized.
    changeAppState('background');
    changeAppState('active');
    await pass(10_000);
    screen.engine.reset();
    await pass(5_000);
    screen.expectUpOn(FIRST_NODE);
    expect([screen.engine.renewWakeAt(), screen.service.requests.filter((one) => one.includes('disconnect'))]).toEqual([wakeAt, []]);
  });

  test('is not shown as a protected line while its service has no tunnel either', async () => {
    const line = () => lineOf(screen.store.get(), screen.inputs.get());
    // Running but not connected is no loss to the liveness watchdog, yet it is no return either: a
    // tunnel marked as away is synced again only when isConnected is not false.
    screen.engine.play('getNativeVpnAliveState', { answer: { isRunning: true, isConnected: false } });
    screen.engine.play('getStatus', { answer: 'notInitialized' });
    screen.actions.follow.handleFocus();
    await pass(2 * MINUTE);
    expect(line()).toBe('unsure');
    screen.engine.reset();
    await pass(31_000);
    expect(line()).toBe('protected');
  });

  test('for longer than the app looks is seen once it is back', async () => {
    screen.engine.play('getNativeVpnAliveState', { answer: { isRunning: false } });
    screen.engine.play('getStatus', { answer: 'connecting' });
    await pass(MINUTE);
    screen.engine.play('getNativeVpnAliveState', { answer: { isRunning: true } });
    await pass(2 * MINUTE);
    expect(screen.store.get()).toMatchObject({ isVpnConnected: true, isTunnelAway: true });
    screen.engine.reset();
    // The watchdog polls every 30 seconds, so 31 seconds hold at least one look after the reset.
    await pass(31_000);
    expect(screen.store.get()).toMatchObject({ isVpnConnected: true, isTunnelAway: false });
  });
});

test('a late answer to a told stop says nothing of the tunnel that has taken the place of the old one', async () => {
  const { engine, actions } = screen;
  // The answer takes 6 seconds, and the ticket refresh below starts meanwhile. By then
  // rebuild.changes() has moved, so the watchdog drops this answer and asks again instead of
  // cancelling the probes.
  engine.playNext('getNativeVpnAliveState', { delayMs: 6_000, answer: { isRunning: false } });
  engine.emit('VPNLifecycle', { event: 'vpn_stopped' });
  void actions.ticket.performMemberTicketRefresh('invalid');
  await pass(3_000);
  // Taken 3 seconds in, before the late answer arrives, and looked at again after 8. Acting on the
  // old answer would have cancelled this scope.
  const checks = getVpnProbeScope();
  await pass(5_000);
  expect([screen.reopens(), isVpnProbeScopeActive(checks)]).toEqual([1, true]);
});

// The number in each row is how often the ticket route refuses: 0 lets the next request through, 1
// turns it down once.
test.each([
  ['when the app opens another', 0],
  ['when the service refuses the next connect', 1],
])('a tunnel that was given up, and whose close fails, keeps its place among the devices until it has ended, also %s', async (_, times) => {
  const { engine, rebuild, service } = screen;
  const departures = () => service.requests.filter((one) => one.includes('disconnect')).length;
  service.faults.set(TICKET_ROUTE, { refuse: 'VALIDATION_FAILED', times });
  engine.play('boxClose', { fails: 'sing_box_dial_error' });
  engine.play('getStatus', { answer: 'disconnecting' });
  rebuild.giveUp(new Error('no way'));
  await pass(20_000);
  // The failed close leaves the engine connected, so no disconnect may have been sent yet. The
  // single one is expected only after loseTunnel has really ended the tunnel.
  expect([engine.state().status, screen.ticketRequests(), departures()]).toEqual(['connected', 1, 0]);
  engine.reset();
  engine.loseTunnel();
  await pass(10_000);
  expect(departures()).toBe(1);
});
