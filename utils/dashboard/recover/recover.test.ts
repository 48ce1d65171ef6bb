/*
 * Drives a connected dashboard through changes of network, with a simulated phone, engine and
 * service, and checks whether the tunnel comes back, on which node and with what message. A test
 * sets faults on the ticket route or the engine, moves the phone to another network and lets fake
 * time pass. The `screen` they share is connected before each test and left after it. The first
 * group is about the reconnect itself, the two tests after it about tunnels that fail to close,
 * and the last group about what the app does by itself, or at a tap, once a reconnect has given
 * up.
 */
import {
  connectDashboard,
  FIRST_NODE,
  logged,
  MINUTE,
  moveTo,
  type ConnectedDashboard,
} from '@/tests/fixtures/connected-dashboard';
import { pass } from '@/tests/fixtures/dashboard';
import { fired } from '@/tests/fixtures/fired-markers';
import { boxModule } from '@/platform/native-modules';
import { changeAppState } from '@/tests/platform/app-state';
import type { Fault } from '@/tools/service/faults';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { reportLogs } from '@/utils/logs/report';
import { MemberConnectError } from '@/utils/member-connection/connect';
import { requestMemberReticket } from '@/utils/member-connection/reticket';
import { VPN413_UNHEALED } from '../heal/rules';
import { NO_CHOICE } from '../state';
import { dashboardView } from '../view/view';

const GAVE_UP = '会员重连失败，请重新连接';
const REFUSED = { refuse: 'VALIDATION_FAILED' };

let screen: ConnectedDashboard;

beforeEach(async () => {
  screen = await connectDashboard();
});
afterEach(() => screen.leave());

/**
 * An entry that has a reason is listed by it, any other by its outcome. A recovery that works
 * reads armed, fired, succeeded; one that is called off ends in the reason, such as user_stop.
 */
const recoveries = () => logged('[VPN599] member_auto_recover').map(({ outcome, reason }) => reason ?? outcome);

/** A change of network whose reconnect has begun, and waits 4 s more for its ticket. */
async function beginSlowReconnect(fault: object = {}): Promise<void> {
  // `fault` is spread last, so a caller can add a refusal or replace the delay. With `times: 1`
  // only the first ticket request is slow.
  screen.service.faults.set(TICKET_ROUTE, { delayMs: 4_500, times: 1, ...fault });
  moveTo('cellular');
  await pass(2_000);
}

describe('a change of network', () => {
  test('rebuilds the tunnel with a new ticket, each time, and on another node when its own has gone', async () => {
    const { engine, service, store, toasts } = screen;
    // Should no wake be set beforehand, Infinity makes the later comparison fail instead of
    // passing against nothing.
    const wakeBefore = engine.renewWakeAt() ?? Infinity;
    await beginSlowReconnect();
    expect(store.get().reconnectState).toBe('reconnecting');
    await pass(5_000);
    screen.expectUpOn(FIRST_NODE);
    expect(engine.renewWakeAt()).toBeGreaterThan(wakeBefore);

    // Takes the tunnel's node off the service's list, so the second change has to end on another
    // one. The move shows up as a node switch event but brings no toast.
    service.state.nodes.list.shift();
    moveTo('wifi');
    await pass(3_000);
    screen.expectUpOn(102);
    expect(fired('vpn579-node-switched')).toMatchObject([{ from_node_id: FIRST_NODE, reason: 'reconnect' }]);
    expect([screen.reopens(), toasts]).toEqual([2, []]);
  });

  test('is followed at once while the phone is in a pocket, and lets it sleep again', async () => {
    changeAppState('background');
    await pass(5 * MINUTE);
    moveTo('cellular');
    await pass(5_000);
    // Both halves matter: the tunnel was reopened once within 5 s in the background, and the
    // timers are frozen again afterwards.
    expect([screen.reopens(), screen.timers.isFrozen()]).toEqual([1, true]);
    screen.expectUpOn(FIRST_NODE);
  });

  test('during a reconnect takes its place, and the failure of the older one ends nothing', async () => {
    // The older reconnect's ticket is refused after 4.5 s, while the newer one still waits 8 s for
    // its own. The check at 10 s comes after that refusal, and must still find the newer one
    // running.
    await beginSlowReconnect({ refuse: 'MEMBER_NATIVE_POLICY_STALE' });
    screen.service.faults.set(TICKET_ROUTE, { delayMs: 8_000, times: 1 });
    moveTo('wifi');
    await pass(8_000);
    expect([screen.store.get().reconnectState, screen.rebuild.running()]).toEqual(['reconnecting', 'reconnect']);
    await pass(5_000);
    screen.expectUpOn(FIRST_NODE);
    expect([screen.reopens(), screen.toasts, recoveries()]).toEqual([1, [], []]);
  });

  test('just before a ticket is fetched in vain is made up for afterwards', async () => {
    // The one refusal goes to the refresh that starts 1 s after the change. The reconnect that
    // follows gets its ticket, and the single reopen is its work.
    screen.service.faults.set(TICKET_ROUTE, { ...REFUSED, delayMs: 1_000, times: 1 });
    moveTo('cellular');
    await pass(1_000);
    void screen.actions.ticket.performMemberTicketRefresh('invalid');
    await pass(10_000);
    expect(screen.reopens()).toBe(1);
    screen.expectUpOn(FIRST_NODE);
  });

  test('while a ticket is fetched in vain is made up for afterwards', async () => {
    // The other order: the refresh is 1 s into its 4 s wait when the network changes, so the
    // change has to be remembered until the refresh has failed.
    screen.service.faults.set(TICKET_ROUTE, { ...REFUSED, delayMs: 4_000, times: 1 });
    void screen.actions.ticket.performMemberTicketRefresh('invalid');
    await pass(1_000);
    moveTo('cellular');
    await pass(10_000);
    expect(screen.reopens()).toBe(1);
    screen.expectUpOn(FIRST_NODE);
  });

  test('keeps refreshes and switches out until its reconnect has ended', async () => {
    const { actions, toasts } = screen;
    await beginSlowReconnect();
    expect(await actions.ticket.performMemberTicketRefresh('invalid')).toMatchObject({ code: 'busy' });
    actions.switch.handleKeloSelectNode(104);
    actions.switch.handleKeloSelectRoutingMode('smart');
    await pass(10_000);
    screen.expectUpOn(FIRST_NODE);
    // Two toasts for three attempts: the node and the mode switch each tell the member, while the
    // refresh only returns `busy` to its caller.
    expect([screen.reopens(), toasts]).toEqual([1, Array(2).fill('VPN 操作进行中，请稍候')]);
  });

  test.each([
    ['a stop', () => screen.actions.close.handleStop(), ['stopped_during_retry']],
    ['the end of the quota', () => screen.actions.close.closeVpn('quota_expired'), []],
  ])('whose reconnect %s overtakes leaves the tunnel down, without a word', async (_, end, declined) => {
    await beginSlowReconnect();
    // Not awaited, because the fake clock moves only in the `pass` below.
    void end();
    await pass(MINUTE);
    screen.expectDown();
    expect([screen.reopens(), screen.toasts, recoveries()]).toEqual([0, [], declined]);
  });

  test('does not bring back a tunnel that the system has ended', async () => {
    screen.engine.stopTunnel('revoked');
    await pass(5_000);
    moveTo('cellular');
    await pass(5_000);
    expect([screen.engine.state().status, screen.ticketRequests()]).toEqual(['disconnected', 0]);
  });
});

test('a tunnel whose stop has failed is looked after as before', async () => {
  const { actions, engine, service } = screen;
  const wakeBefore = engine.renewWakeAt();
  // The normal close and the forced one both fail, so the stop cannot bring the tunnel down. It
  // has to keep its node and its planned renewal, as if no stop had been asked for.
  engine.play('boxClose', { fails: 'sing_box_dial_error' });
  engine.play('boxForceKill', { fails: 'sing_box_dial_error' });
  await Promise.all([actions.close.handleStop(), pass(15_000)]);
  engine.reset();
  screen.expectUpOn(FIRST_NODE);
  expect(engine.renewWakeAt()).toBe(wakeBefore);

  moveTo('cellular');
  await pass(3_000);
  requestMemberReticket('purchase');
  await pass(MINUTE);
  // The change of network and the purchase account for two reopens; the withdrawn tickets then
  // bring the third. So all three kinds of care go on after the failed stop.
  expect(screen.reopens()).toBe(2);
  service.state.tickets.withdraw();
  await pass(2 * MINUTE);
  expect([screen.reopens(), engine.way()?.carries]).toEqual([3, true]);
});

test('a dead tunnel that will not go down in a pocket is looked after until it does', async () => {
  changeAppState('background');
  // As many refusals as a reconnect has rounds.
  screen.service.faults.set(TICKET_ROUTE, { ...REFUSED, times: 4 });
  // Two closes that stay pending must not hold the dashboard: after a minute nothing runs, no
  // timer window is open and the phone may sleep. The next network still brings the tunnel back.
  screen.engine.playNext('boxClose', { neverSettles: true }, { neverSettles: true });
  moveTo('cellular');
  await pass(MINUTE);
  expect([screen.store.get().running, screen.engine.timerWindows(), screen.timers.isFrozen()]).toEqual([null, [], true]);
  moveTo('wifi');
  await pass(5_000);
  screen.expectUpOn(FIRST_NODE);
});

describe('a reconnect that gives up', () => {
  /** The phone moves to a network that does not reach the service, and then has none. */
  async function loseTunnel(fault = REFUSED): Promise<void> {
    // `set` returns the function that lifts the fault. It is called only after the 12 s, so later
    // steps meet a working service, and the missing network alone holds a recovery back.
    const mend = screen.service.faults.set(TICKET_ROUTE, fault);
    moveTo('cellular');
    await pass(2_000);
    moveTo('none');
    await pass(10_000);
    mend();
  }

  async function regainNetwork(): Promise<void> {
    moveTo('wifi');
    await pass(3_000);
  }

  test('says so with the engine down, and the tunnel comes back on its node with the network', async () => {
    screen.actions.switch.handleKeloSelectNode(104);
    await pass(2_000);
    // With the choice cleared, a return to 104 can only come from the memory of the node that was
    // lost.
    screen.store.set({ choice: NO_CHOICE });
    await loseTunnel();
    screen.expectDown('connError');
    expect(screen.toasts.at(-1)).toBe(GAVE_UP);
    const report = { vpnStatus: 'start_failed:android:member_reconnect', lastError: 'VALIDATION_FAILED' };
    expect(reportLogs).toHaveBeenCalledWith('auto', report);
    await regainNetwork();
    screen.expectUpOn(104);
    expect(recoveries()).toEqual(['armed', 'fired', 'succeeded']);
  });

  test.each([
    ['the node that it was on', NO_CHOICE, 104, '日本 02'],
    ['the node that the member has picked since it began', { nodeId: 103, by: 'member' as const }, 103, '日本 01'],
  ])('names %s, and a tap on its page connects to that one', async (_, choice, nodeId, name) => {
    // In both cases the tunnel runs on 104 when it is lost, and only the choice differs. The page
    // and the tap must agree: a node picked by the member comes before the one that was lost.
    const { store, inputs, actions } = screen;
    actions.switch.handleKeloSelectNode(104);
    await pass(2_000);
    store.set({ choice });
    await loseTunnel();
    const { overlay } = dashboardView({ state: store.get(), inputs: inputs.get(), actions });
    expect(overlay).toMatchObject({ name: 'connError', props: { serverName: name } });
    moveTo('wifi');
    actions.view.reconnectAfterError();
    await pass(1_000);
    screen.expectUpOn(nodeId);
  });

  test('is made up for also when the dead tunnel goes down only at the second try', async () => {
    const { engine } = screen;
    // Each fails just once, so the first try at taking the tunnel down is lost and the second
    // succeeds.
    engine.playNext('boxClose', { fails: 'sing_box_dial_error' });
    engine.playNext('boxForceKill', { fails: 'sing_box_dial_error' });
    await loseTunnel();
    screen.expectDown('connError');
    await regainNetwork();
    screen.expectUpOn(FIRST_NODE);
  });

  test('is noted for the support before the dead tunnel is taken down', async () => {
    screen.service.faults.set(TICKET_ROUTE, { refuse: 'CONCURRENT_CONNECTION_LIMIT' });
    moveTo('cellular');
    await pass(10_000);
    expect(fired('sprint31-firstmount-ui-state-snapshot').at(-1)?.['last_transitions']).toContainEqual(
      expect.objectContaining({ cause: 'Reconnecting→ReconnectFailed' }),
    );
  });

  test('is made up for only once the member is back in the app', async () => {
    await loseTunnel();
    changeAppState('background');
    await regainNetwork();
    // The network alone is not enough: 3 s after its return the tunnel is still down, because the
    // app is in the background.
    screen.expectDown('connError');
    changeAppState('active');
    await pass(1_000);
    screen.expectUpOn(FIRST_NODE);
  });

  test.each([
    ['user_stop', () => void screen.actions.close.handleStop()],
    ['not_focused', () => screen.actions.follow.handleBlur()],
    ['gate_no_nodes', () => screen.store.set({ memberNodes: [] })],
    ['unmount', () => screen.close()],
  ])('is not made up for: %s', async (reason, act) => {
    await loseTunnel();
    act();
    await regainNetwork();
    // The list goes from armed straight to the reason, with no fired between them: the recovery
    // was called off before any try.
    expect([screen.engine.state().status, recoveries()]).toEqual(['disconnected', ['armed', reason]]);
  });

  // The answer's meaning decides, not its HTTP status. A refusal by the service ends the app's own
  // tries, even with status 200; a busy service, a missing network or a proxy's 403 page says
  // nothing final, so the tunnel still comes back with the network.
  test.each<[string, Fault, string]>([
    ['is turned away', REFUSED, 'disconnected'],
    ['is turned away for good with HTTP 200', { refuse: 'APP_VERSION_TOO_OLD', status: 200 }, 'disconnected'],
    ['meets a busy service that says so with HTTP 200', { refuse: 'BACKEND_TEMPORARY_FAILURE', status: 200 }, 'connected'],
    ['fails without a network', { transport: 'refused' }, 'connected'],
    ['meets a proxy that refuses', { status: 403, body: '<html>Forbidden</html>' }, 'connected'],
  ])("and a connect of the member's own that %s leave the tunnel %s", async (_, fault, status) => {
    await loseTunnel();
    const mend = screen.service.faults.set(TICKET_ROUTE, fault);
    screen.actions.view.reconnectAfterError();
    await pass(5_000);
    mend();
    await regainNetwork();
    await pass(MINUTE);
    expect(screen.engine.state().status).toBe(status);
  });

  test("and a tap on its page while the dead tunnel still closes bring a connect of the member's own", async () => {
    // The close takes 8 s and is still in hand when the member taps. The tap must not be lost, but
    // lead to a connect after the close.
    screen.engine.playNext('boxClose', { delayMs: 8_000 });
    await loseTunnel({ refuse: 'CONCURRENT_CONNECTION_LIMIT' });
    expect(screen.store.get()).toMatchObject({ running: 'close', overlay: 'connError' });
    moveTo('wifi');
    screen.actions.view.reconnectAfterError();
    await pass(10_000);
    screen.expectUpOn(FIRST_NODE);
  });

  test("and a tap on its page while the app tries by itself bring a connect of the member's own, should that try fail", async () => {
    await loseTunnel();
    // The app's own try waits 5 s for a ticket that fails, and the tap comes 3 s after the
    // network's return, in the middle of it. Since the fault holds once, the member's connect
    // finds a working service.
    screen.service.faults.set(TICKET_ROUTE, { status: 503, body: 'down', delayMs: 5_000, times: 1 });
    await regainNetwork();
    screen.actions.view.reconnectAfterError();
    await pass(7_000);
    screen.expectUpOn(FIRST_NODE);
  });

  test('keeps its page until a tunnel is up, and tries again on its own', async () => {
    await loseTunnel();
    screen.service.faults.set(TICKET_ROUTE, { status: 503, body: 'down', times: 1 });
    await regainNetwork();
    screen.expectDown('connError');
    // A failed try leaves the recovery armed: the page stays, and a further try within a minute
    // succeeds.
    expect(recoveries()).toEqual(['armed', 'fired', 'failed']);
    await pass(MINUTE);
    screen.expectUpOn(FIRST_NODE);
  });

  test.each<[string, string, Fault]>([
    ['fails', TICKET_ROUTE, { status: 503, body: 'down' }],
    ['cannot be reached', '/api/v1/*', { transport: 'refused' }],
    ['does not renew the sign-in', 'POST /api/v1/auth/refresh', { status: 503, body: 'down' }],
  ])('is made up for within a minute after the end of a long time in which the service %s', async (_, route, fault) => {
    await loseTunnel();
    const mend = screen.service.faults.set(route, fault);
    // Forces a renewal of the sign-in, without which the third case's fault on the refresh route
    // would not be met.
    screen.service.state.devices.expireAccessTokens();
    await regainNetwork();
    screen.actions.view.dismissConnErrorOverlay();
    // Sets aside the toast of the loss itself, as the count of reports on the next line does for
    // its report, so the check below sees only what the repeated tries add: nothing.
    screen.toasts.length = 0;
    const reports = jest.mocked(reportLogs).mock.calls.length;
    await pass(8 * MINUTE);
    const tries = recoveries().filter((outcome) => outcome === 'fired').length;
    // Eight to twelve tries in some eight minutes, about one a minute: often enough to return soon
    // after the service does, without pressing it.
    expect(tries).toBeGreaterThan(7);
    expect(tries).toBeLessThan(13);
    expect([screen.toasts, jest.mocked(reportLogs).mock.calls.length - reports]).toEqual([[], 0]);
    // None of them measures the network, which loads whole pages past the tunnel.
    expect(screen.service.requests).not.toContain('GET /dns-query');
    mend();
    await pass(MINUTE + 5_000);
    screen.expectUpOn(FIRST_NODE);
  });

  test.each([
    ['in which the service is out of reach', 'wifi', 'active', { transport: 'refused' }],
    ['without a network', 'none', 'active', {}],
    ['in a pocket', 'wifi', 'background', {}],
  ] as const)('is not made up for after ten minutes %s, and waits for a tap', async (_, network, appState, fault) => {
    await loseTunnel();
    screen.service.faults.set('/*', fault);
    changeAppState(appState);
    moveTo(network);
    await pass(7 * MINUTE);
    // Picking a node after seven minutes does not start the ten minutes afresh. Three minutes
    // later the recovery has lapsed, though the choice is kept: the tap at the end connects to
    // 104.
    screen.actions.switch.handleKeloSelectNode(104);
    await pass(3 * MINUTE);
    screen.service.faults.clear();
    changeAppState('active');
    moveTo('cellular');
    await pass(5 * MINUTE);
    screen.expectDown('connError');
    screen.actions.view.reconnectAfterError();
    await pass(3_000);
    screen.expectUpOn(104);
  });

  test('is not made up for a day later, although the clock was set back by one', async () => {
    await loseTunnel();
    // An age taken from the wall clock would now be negative for a day and would not reach ten
    // minutes. The 11 minutes that pass have to count all the same.
    jest.setSystemTime(Date.now() - 24 * 60 * MINUTE);
    await pass(11 * MINUTE);
    await regainNetwork();
    screen.expectDown('connError');
  });

  test('is not made up for once the member has left the last screen, not even by a try that is under way', async () => {
    await loseTunnel();
    screen.service.faults.set(TICKET_ROUTE, { delayMs: 3_000 });
    await regainNetwork();
    expect(screen.store.get().running).toBe('connect');
    // The try is waiting for its ticket when the last screen closes. It must not open a tunnel
    // afterwards, and opening the screen again must not revive the recovery.
    screen.closeScreen();
    await pass(MINUTE);
    screen.openScreen();
    await pass(MINUTE);
    screen.expectDown('connError');
  });

  test('because the engine opens no tunnel is made up for three times, with one toast and one report for all', async () => {
    screen.engine.play('boxOpen', { fails: 'vpn_service_start_failed' });
    moveTo('cellular');
    await pass(60 * MINUTE);
    screen.expectDown('connError');
    // Here the network and the service work and only the engine fails, so waiting does not help:
    // the tries stop at three, even over an hour.
    expect(recoveries().filter((outcome) => outcome === 'fired')).toHaveLength(3);
    expect([screen.toasts, jest.mocked(reportLogs).mock.calls.length]).toEqual([[GAVE_UP], 1]);
  });

  test('is made up for on the node that the member picks meanwhile, and at once', async () => {
    await loseTunnel();
    // Spends the first try, after which the next could be up to a minute away. The pick must not
    // wait for it: the tunnel is up on 104 about 3 s later.
    screen.service.faults.set(TICKET_ROUTE, { status: 503, body: 'down', times: 1 });
    await regainNetwork();
    screen.actions.view.switchServerAfterError();
    screen.actions.switch.handleKeloSelectNode(104);
    await pass(100);
    await pass(3_000);
    screen.expectUpOn(104);

    // After the member's own disconnect a pick is no more than a choice: two minutes later there
    // is still no tunnel.
    await Promise.all([screen.actions.close.handleUserDisconnect(), pass(1_000)]);
    screen.actions.switch.handleKeloSelectNode(103);
    await pass(2 * MINUTE);
    screen.expectDown();
  });

  test("is not made up for over another app's VPN", async () => {
    await loseTunnel();
    // The other VPN only postpones the recovery, which stays armed and succeeds once the phone is
    // on wifi.
    moveTo('vpn');
    await pass(10_000);
    screen.expectDown('connError');
    await regainNetwork();
    screen.expectUpOn(FIRST_NODE);
  });

  test('is forgotten once a tunnel is up, whoever has started it, and the end of that one is final', async () => {
    await loseTunnel();
    // Opens the tunnel at the native module, past the dashboard's actions. The recovery must be
    // dropped all the same, or it would bring the tunnel back after the system revokes it below.
    void boxModule()?.boxOpen?.();
    await pass(2_000);
    changeAppState('background');
    changeAppState('active');
    moveTo('wifi');
    await pass(MINUTE);
    screen.expectUpOn(FIRST_NODE);
    screen.engine.stopTunnel('revoked');
    await pass(5 * MINUTE);
    screen.expectDown();
  });

  test('rests after a refused VPN consent, and says so once', async () => {
    await loseTunnel();
    screen.toasts.length = 0;
    // A try that meets a refused consent ends the series. Were the tries to go on for the five
    // minutes, the toast would show up more than once.
    screen.engine.consent('denied');
    await regainNetwork();
    await pass(5 * MINUTE);
    expect(screen.toasts).toEqual([expect.stringContaining('请再点一次连接')]);
  });

  test('because nothing heals its node is made up for once the member picks another one', async () => {
    // Gives up directly, without a change of network. The phone stays online for five minutes and
    // nothing is tried, since the same node would not help; only another node starts a connect.
    screen.rebuild.giveUp(new MemberConnectError(VPN413_UNHEALED, 0));
    await pass(5 * MINUTE);
    screen.expectDown('connError');
    screen.actions.view.switchServerAfterError();
    screen.actions.switch.handleKeloSelectNode(104);
    await pass(100);
    await pass(3_000);
    screen.expectUpOn(104);
  });

  test.each([
    ['APP_VERSION_TOO_OLD', 'version_too_old'],
    ['CONCURRENT_CONNECTION_LIMIT', 'concurrent_limit'],
  ])('with %s waits for no network', async (refuse, reason) => {
    await loseTunnel({ refuse });
    await regainNetwork();
    screen.expectDown('connError');
    // The reason stands where armed would be: after these refusals no recovery is set up at all,
    // so the returning network has nothing to start.
    expect(recoveries()).toEqual([reason]);
  });

  test("is made up for three times in ten minutes, and again after a connect of the member's own", async () => {
    const statuses: string[] = [];
    for (let loss = 1; loss <= 5; loss++) {
      await loseTunnel();
      await regainNetwork();
      statuses.push(screen.engine.state().status);
      // The status is noted before this connect, so the fourth entry shows the used-up allowance
      // of three. The member's own start renews it, and the fifth loss is recovered again.
      if (loss === 4) await Promise.all([screen.actions.connect.handleStart(), pass(2_000)]);
    }
    expect(statuses).toEqual(['connected', 'connected', 'connected', 'disconnected', 'connected']);
  });
});
