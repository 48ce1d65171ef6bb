/*
 * Checks how a connected dashboard gives up its tunnel, and what must go on working when the
 * engine refuses to close it. Each test gets a fresh connected screen, scripts the engine or the
 * service, and moves the clock with pass. A close that waits on timers is therefore awaited
 * together with pass, not before it.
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
import { closeVpnForSessionEnd } from '@/utils/session-end';

let screen: ConnectedDashboard;

beforeEach(async () => {
  screen = await connectDashboard();
});
afterEach(() => screen.leave());

const stop = () => screen.actions.close.handleStop();
const endQuota = () => screen.actions.close.closeVpn('quota_expired');
/**
 * Goes around the dashboard's closeVpn; a failure reaches the screen through
 * onSessionEndCloseFailed.
 */
const signOut = () => closeVpnForSessionEnd('explicit_logout');

test('the end of the quota stops listening to the network before the tunnel is down', async () => {
  // The timer is known by its file's name, so first see that a change which is heard shows by that name.
  moveTo('cellular');
  expect(screen.timers.left().join()).toContain('member-connection/network-change');
  // Lets the first change run out before the requests are emptied, so the count at the end belongs
  // to the second change.
  await pass(10_000);
  screen.service.requests.length = 0;

  // With three seconds for the close, the move to wifi falls while the tunnel is still up.
  screen.engine.play('boxClose', { delayMs: 3_000 });
  void endQuota();
  moveTo('wifi');
  expect(screen.timers.left().join()).not.toContain('member-connection/network-change');
  await pass(MINUTE);
  screen.expectDown();
  expect(screen.ticketRequests()).toBe(0);
});

describe.each([
  ['a stop', stop],
  ['the end of the quota', endQuota],
  ['a sign-out', signOut],
])('a tunnel that %s fails to close', (_, end) => {
  // Both the close and the forced kill must fail, or the tunnel would go down after all. The ends
  // differ in whether they reject, hence allSettled. The engine is reset afterwards so that later
  // reopens work.
  async function failToClose(): Promise<void> {
    screen.engine.play('boxClose', { fails: 'sing_box_dial_error' });
    screen.engine.play('boxForceKill', { fails: 'sing_box_dial_error' });
    await Promise.allSettled([end(), pass(15_000)]);
    screen.engine.reset();
    screen.expectUpOn(FIRST_NODE);
  }

  test('keeps its renewal, also while the phone sleeps', async () => {
    await failToClose();
    changeAppState('background');
    await pass(40 * MINUTE);
    expect([screen.reopens(), screen.engine.expiredTicketMs()]).toEqual([1, 0]);
  });

  test('follows the network again, also when the close overtook a switch', async () => {
    // The ticket takes three seconds and the close begins after one, so the switch is still
    // waiting when it is overtaken.
    screen.service.faults.set(TICKET_ROUTE, { delayMs: 3_000, times: 1 });
    screen.actions.switch.handleKeloSelectNode(104);
    await pass(1_000);
    await failToClose();
    moveTo('cellular');
    await pass(3_000);
    expect(screen.reopens()).toBe(1);
  });
});

test('a connect that was asked for during a failed stop does not follow the next stop', async () => {
  const { actions, engine } = screen;
  // The delay keeps the stop running while the connect is asked for on the next lines.
  engine.play('boxClose', { fails: 'sing_box_dial_error', delayMs: 500 });
  engine.play('boxForceKill', { fails: 'sing_box_dial_error' });
  const stopped = stop();
  void actions.connect.handleStart();
  await Promise.allSettled([stopped, pass(15_000)]);
  engine.reset();
  screen.expectUpOn(FIRST_NODE);
  await Promise.all([stop(), pass(15_000)]);
  // A connect still remembered from the failed stop would have opened the tunnel again by now.
  screen.expectDown();
});

test('a connection that cannot be brought back is shown as lost, and its dead tunnel goes', async () => {
  const { store, engine, actions } = screen;
  // This state is what takeDownDeadTunnel watches for. Its stop sets the state back to idle, while
  // the overlay stays for the member to answer.
  store.set({ reconnectState: 'failed' });
  await pass(1_000);
  expect(engine.state().status).toBe('disconnected');
  expect(store.get()).toMatchObject({ overlay: 'connError', isVpnConnected: false, reconnectState: 'idle' });
  actions.view.switchServerAfterError();
  expect(store.get()).toMatchObject({ overlay: null, page: 'servers' });
});

test('a sign-out that fails is told, and can be tried again', async () => {
  screen.hear({ signOut: () => Promise.reject(new Error('无法断开连接')) });
  screen.actions.close.handleLogout();
  await screen.actions.close.confirmLogout();
  // The toast carries the error's own message; the general text is for thrown values that are not
  // errors.
  expect(screen.toasts).toEqual(['无法断开连接']);
  expect(screen.store.get()).toMatchObject({ logoutBusy: false, logoutConfirmVisible: false });
});
