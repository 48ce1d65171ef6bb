/*
 * Drives a connected dashboard through simulated hours and checks what the store, the toasts and
 * the engine show at the end. Before each test the fixture connects a new screen, and afterwards
 * leaves it; tests that need a dashboard in another state close that one and create their own.
 * Time moves through pass, so an action that needs time to finish is awaited together with it.
 * Trouble comes from faults set on the service and answers played by the engine.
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
import { vedo } from '@/utils/tunnel/engine';
import { createDashboard } from '.';

let screen: ConnectedDashboard;

beforeEach(async () => {
  screen = await connectDashboard();
});
afterEach(() => screen.leave());

describe('a screen', () => {
  test('whose effects React runs again counts on, and still notices the end of the tunnel', async () => {
    const { connectedSeconds } = screen.store.get();
    // Closing and opening at once is what a repeated effect does; the count must neither stop nor
    // run double, so 5 seconds add exactly 5.
    screen.closeScreen();
    screen.openScreen();
    await pass(5_000);
    expect(screen.store.get().connectedSeconds).toBe(connectedSeconds + 5);
    screen.engine.stopTunnel('revoked');
    await pass(5_000);
    expect(screen.store.get().isVpnConnected).toBe(false);
  });

  test('that is swiped away leaves a tunnel that keeps its ticket and follows the network, until it is stopped', async () => {
    screen.closeScreen();
    changeAppState('background');
    await pass(3 * 60 * MINUTE);
    moveTo('cellular');
    await pass(5 * 60 * MINUTE);
    expect(screen.engine.expiredTicketMs()).toBe(0);
    changeAppState('active');
    screen.openScreen();
    await pass(5_000);
    screen.expectUpOn(FIRST_NODE);
    // 3 and 5 hours make 28,800 seconds, and the 5 seconds after the return take the count above
    // it, so the hours without a screen have to be counted too.
    expect(screen.store.get().connectedSeconds).toBeGreaterThan(8 * 60 * 60);
    expect(screen.engine.way()?.carries).toBe(true);

    await Promise.all([screen.actions.close.handleUserDisconnect(), pass(1_000)]);
    changeAppState('background');
    await pass(60 * MINUTE);
    screen.expectDown();
  });

  /** How often the dashboard is drawn anew in so much time. */
  async function changesIn(ms: number): Promise<number> {
    let changes = 0;
    const stopCounting = screen.store.subscribe(() => void (changes += 1));
    await pass(ms);
    stopCounting();
    return changes;
  }

  test('draws the clock and the traffic of a second together', async () => {
    // 20 seconds with one change each give about 20; clock and traffic drawn apart would give
    // about 40.
    expect(await changesIn(20_000)).toBeLessThan(30);
  });

  test.each([
    ['in the background', () => changeAppState('background'), () => changeAppState('active'), 40],
    ['under another screen', () => screen.actions.follow.handleBlur(), () => screen.actions.follow.handleFocus(), 1_000],
  ])('stands still %s, and shows all time and traffic on return', async (_, leave, comeBack, mostChanges) => {
    const { connectedSeconds, trafficTotals } = screen.store.get();
    leave();
    // One change a second would be 3,600 in this hour, far above both limits.
    expect(await changesIn(60 * MINUTE)).toBeLessThan(mostChanges);
    comeBack();
    // No time passes before this read, so the return itself has to bring the figures up to date.
    const now = screen.store.get();
    expect(now.connectedSeconds).toBe(connectedSeconds + 3_600);
    expect(now.trafficTotals.downlinkTotal).toBeGreaterThan(2 * trafficTotals.downlinkTotal);
  });

  test('that is opened again begins at home, with a network test of its own', async () => {
    const { store, actions, closeScreen, openScreen } = screen;
    actions.help.openNetworkTest();
    await pass(10_000);
    actions.view.openKeloSettings();
    closeScreen();
    openScreen();
    expect(store.get()).toMatchObject({ page: 'home', overlay: null, networkTestItems: [] });

    store.set({ overlay: 'connError' });
    closeScreen();
    // Read before the screen opens again: the closing alone must not take away an error that the
    // member may not have seen.
    expect(store.get().overlay).toBe('connError');
  });

  test('hears why the tunnel was lost while there was none', async () => {
    screen.closeScreen();
    screen.service.faults.set(TICKET_ROUTE, { refuse: 'CONCURRENT_CONNECTION_LIMIT' });
    moveTo('cellular');
    await pass(10_000);
    expect(screen.toasts).toEqual([]);
    screen.openScreen();
    // Moves no time and only lets waiting work finish: the loss is told as soon as a screen is
    // there.
    await pass(0);
    expect([screen.toasts, screen.store.get().overlay]).toEqual([['会员重连失败，请重新连接'], 'connError']);
  });

  test('that lies over another one still tells the member what happens when that one goes', () => {
    const hide = screen.show();
    screen.closeScreen();
    // The second screen came before the first one went, so the toast still has somewhere to go.
    screen.inputs.get().showToast('told', 'info');
    expect([screen.held.hasScreen, screen.toasts]).toEqual([true, ['told']]);
    hide();
    expect(screen.held.hasScreen).toBe(false);
  });

  test('that outlasts the sign-in by a moment begins no work', () => {
    screen.close();
    screen.show()();
    expect(screen.held.isLive).toBe(false);
  });

  test('that was drawn before the app came to the front knows that it is there', async () => {
    screen.close();
    changeAppState('background');
    const next = createDashboard();
    changeAppState('active');
    next.show();
    await pass(2_000);
    screen.engine.play('getNativeVpnAliveState', { answer: {} });
    screen.engine.play('getStatus', { answer: 'disconnected' });
    await pass(35_000);
    next.end();
    expect(next.store.get().isVpnConnected).toBe(false);
  });

  test('whose connect fails while an earlier tunnel comes up takes that one over', async () => {
    screen.close();
    screen.engine.play('getStatus', { answer: 'connecting' });
    const next = createDashboard();
    const toasts: string[] = [];
    // Has its own toasts, so that the list holds only what this dashboard says; the other inputs
    // are the fixture's.
    next.inputs.set({ ...screen.inputs.get(), showToast: (text) => void toasts.push(text) });
    next.show();
    await pass(5_000);
    // The refusal arrives after 4 seconds, well inside the 10 that pass below. It must give one
    // toast and not hide the tunnel that is up by then.
    screen.service.faults.set(TICKET_ROUTE, { delayMs: 4_000, refuse: 'VALIDATION_FAILED' });
    void next.actions.connect.handleStart();
    screen.engine.reset();
    await pass(10_000);
    next.end();
    expect(toasts).toEqual(['会员连接失败，请稍后重试']);
    expect(next.store.get()).toMatchObject({ isVpnConnected: true, memberConnectedNodeId: FIRST_NODE });
  });
});

describe('a tunnel that the system', () => {
  test('ends while the phone sleeps is not brought back by its renewal', async () => {
    changeAppState('background');
    screen.engine.stopTunnel('revoked');
    await pass(40 * MINUTE);
    screen.expectDown();
  });

  test('starts after the member has stopped follows the network like any other', async () => {
    await Promise.all([screen.actions.close.handleStop(), pass(2_000)]);
    await Promise.all([vedo().open(), pass(2_000)]);
    screen.actions.follow.handleFocus();
    await pass(1_000);
    moveTo('cellular');
    await pass(3_000);
    expect(screen.ticketRequests()).toBe(1);
    screen.expectUpOn(FIRST_NODE);
  });
});

test.each([
  ['a reconnect', () => moveTo('cellular'), FIRST_NODE],
  ['a switch', () => screen.actions.switch.handleKeloSelectNode(104), 104],
])('%s that waits for its next try goes on when the member leaves the app', async (_, begin, nodeId) => {
  // Three refusals and then a ticket: after 1.6 seconds the work is still unfinished, and the
  // minute in the background has to see it through.
  screen.service.faults.set(TICKET_ROUTE, { refuse: 'MEMBER_NATIVE_POLICY_STALE', times: 3 });
  begin();
  await pass(1_600);
  changeAppState('background');
  await pass(MINUTE);
  screen.expectUpOn(nodeId);
});

test('a connect goes on while no screen draws it, and the next one shows its tunnel', async () => {
  const { actions, engine } = screen;
  await Promise.all([actions.close.handleStop(), pass(1_000)]);
  // Opens after 25 seconds: the screen is away from second 1 to 16, and the second start, at 16,
  // meets a running connect and returns.
  engine.playNext('boxOpen', { delayMs: 25_000 });
  void actions.connect.handleStart();
  await pass(1_000);
  screen.closeScreen();
  await pass(15_000);
  screen.openScreen();
  await Promise.all([actions.connect.handleStart(), pass(15_000)]);
  screen.expectUpOn(FIRST_NODE);
  // The two opens are the fixture's own and this connect's; the second start adds none.
  expect([engine.overlappedOpens(), engine.state().opens]).toEqual([0, 2]);
});

test('two quick taps open a screen once', async () => {
  const { actions, routes } = screen;
  actions.view.openDeviceManagement();
  actions.view.openDeviceManagement();
  // After 600 ms a further tap counts as a new one, which makes two routes out of three taps.
  await pass(600);
  actions.view.openDeviceManagement();
  expect(routes).toEqual(Array(2).fill('/(app)/device-management'));
});
