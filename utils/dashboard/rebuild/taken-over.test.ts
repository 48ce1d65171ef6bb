/*
 * Checks when a tunnel that has gone stays down and when the work in progress still brings one up.
 * Every test gets a freshly connected screen, sets up the engine or the ticket route, begins a
 * reconnect, renewal or switch, and lets time pass. A tunnel ended from outside must leave no
 * recovery and a single toast, while one that is lost around a reconnect's failed open must be up
 * again on the first node.
 */
import { connectDashboard, FIRST_NODE, logged, MINUTE, moveTo, type ConnectedDashboard } from '@/tests/fixtures/connected-dashboard';
import { pass } from '@/tests/fixtures/dashboard';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { vedo } from '@/utils/tunnel/engine';

const FOUND_DOWN = '连接中断，请手动重连';

let screen: ConnectedDashboard;

beforeEach(async () => {
  screen = await connectDashboard();
});
afterEach(() => screen.leave());

const recoveries = () => logged('[VPN599] member_auto_recover');
const renew = () => void screen.actions.ticket.performMemberTicketRefresh('renewal');
const pickNode = () => screen.actions.switch.handleKeloSelectNode(104);

describe('a tunnel that another VPN, or the member in the settings, has ended', () => {
  test.each([
    ['a change of network', () => moveTo('cellular')],
    ['a renewal', renew],
    ['a switch', pickNode],
  ])('is not brought back by %s of the same moment', async (_, begin) => {
    // No time passes between the stop and the begin, so the new run starts before anything that
    // needs a delay can react to the stop.
    screen.engine.stopTunnel('revoked');
    begin();
    await pass(MINUTE);
    screen.expectDown();
    expect([screen.reopens(), recoveries(), screen.toasts]).toEqual([0, [], [FOUND_DOWN]]);
  });

  test('while its ticket was on the way has not failed, also when none comes', async () => {
    screen.service.faults.set(TICKET_ROUTE, { refuse: 'VALIDATION_FAILED' });
    moveTo('cellular');
    await pass(7_500);
    screen.engine.loseTunnel();
    await pass(MINUTE);
    screen.expectDown();
    // The toast has to be the one for a tunnel found down. RECONNECT_FAILED_TOAST here would mean
    // that the refused ticket was taken as the failure.
    expect([recoveries(), screen.toasts]).toEqual([[], [FOUND_DOWN]]);
  });
});

test.each([
  ['a reconnect', 'boxOpen', () => moveTo('cellular')],
  ['a renewal', 'boxOpen', renew],
  ['a renewal', 'setProfile', renew],
  ['a switch', 'boxOpen', pickNode],
] as const)('%s gives way to another VPN that comes up during its own %s', async (_, step, begin) => {
  // The step lasts 4 s and the other VPN comes 3 s after the begin, so the step is still open when
  // the tunnel is taken away.
  screen.engine.playNext(step, { delayMs: 4_000 });
  begin();
  await pass(3_000);
  screen.engine.stopTunnel('revoked');
  await pass(MINUTE);
  screen.expectDown();
  expect([screen.reopens(), recoveries(), screen.toasts]).toEqual([0, [], [FOUND_DOWN]]);
});

test('a renewal carries on when the VPN service was gone only for a moment, as in a restart', async () => {
  const { engine } = screen;
  engine.play('getNativeVpnAliveState', { answer: { isRunning: false, isConnected: false } });
  renew();
  await pass(1_500);
  engine.reset();
  await pass(MINUTE);
  screen.expectUpOn(FIRST_NODE);
  // The one reopen is the renewal's own. A count of 0 would mean that it took the short gap for an
  // end.
  expect([screen.reopens(), screen.toasts]).toEqual([1, []]);
});

describe('a reconnect brings back the tunnel', () => {
  test.each([
    ['during', 1_900],
    ['a moment after', 2_100],
  ])('that is gone %s its own failed open', async (_, afterMs) => {
    screen.engine.playNext('boxOpen', { fails: 'sing_box_dial_error', delayMs: 500 });
    moveTo('cellular');
    await pass(afterMs);
    screen.engine.loseTunnel();
    await pass(5_000);
    screen.expectUpOn(FIRST_NODE);
  });

  test('that the failed open of the reconnect before it has cost', async () => {
    screen.engine.playNext('boxOpen', { fails: 'sing_box_dial_error', delayMs: 4_000 });
    moveTo('cellular');
    await pass(2_000);
    screen.engine.loseTunnel();
    moveTo('wifi');
    await pass(10_000);
    screen.expectUpOn(FIRST_NODE);
  });

  test('as long as nobody says that it has gone', async () => {
    screen.engine.play('getNativeVpnAliveState', { missing: true });
    moveTo('cellular');
    await pass(5_000);
    expect(screen.reopens()).toBe(1);
  });
});

test('a refused consent ends the tries to bring the tunnel back', async () => {
  // The spy is set after the first connect, so the single call is the reconnect's. It rules out a
  // second round, as inRounds takes a refused consent as final, and a recovery, which auto-recover
  // declines for the same error.
  const open = jest.spyOn(vedo(), 'open');
  screen.engine.consent('denied');
  moveTo('cellular');
  await pass(MINUTE);
  screen.expectDown('connError');
  expect([open.mock.calls.length, screen.toasts]).toEqual([1, ['会员重连失败，请重新连接']]);
  open.mockRestore();
});
