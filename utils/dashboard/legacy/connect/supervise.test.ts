/*
 * Checks what the dashboard shows while the supervisor loses, repairs or gives up a tunnel. Each
 * test starts on a connected screen, breaks the simulated engine, service or network, lets time
 * pass, and then compares the store, the toasts and the engine. The app's state matters as much as
 * the tunnel's: news of a reconnect is told only while the app is active. The screen is opened
 * anew before each test and left after it, so faults are set inside the test that needs them.
 */
import { FIRST_ROW, logged, MINUTE, moveTo, openPlainDashboard, pass } from '@/tests/fixtures/plain-dashboard';
import type { PlainDashboard } from '@/tests/fixtures/plain-dashboard';
import { TCP_PROBE_TARGET_IP, VIDEO_SITE_URL } from '@/settings/preflight';
import { changeAppState } from '@/tests/platform/app-state';
import { REFUSALS, ROUTES } from '@/tools/service/plain';
import { CAPTIVE_ACTION_TAG } from '@/utils/captive-portal';
import { reconnectManager } from '@/utils/reconnect-manager';
import { vedo } from '@/utils/tunnel/engine';

const UNSTABLE = '網路不穩定，正在重新連線...';

let screen: PlainDashboard;

/** The engine dies, which the supervisor finds out at the next change of network. */
async function loseTunnel(ms: number): Promise<void> {
  screen.engine.stopTunnel('crashed');
  // The screen notices the loss within these five seconds, but the reconnect begins with the
  // `moveTo` below; `ms` is therefore the time given to the reconnect, not the time since the
  // crash.
  await pass(5_000);
  expect(screen.store.get().isVpnConnected).toBe(false);
  moveTo('cellular');
  await pass(ms);
}

beforeEach(async () => {
  // Ten minutes is short enough for the quota tests below to outlive a ticket, and long enough for
  // a reconnect of a few minutes to stay within it.
  screen = await openPlainDashboard({ prepare: ({ plain }) => (plain.tickets.terms.lifeMs = 10 * MINUTE) });
  await screen.connect(undefined, 30_000);
});
afterEach(() => screen.leave());

test('a tunnel that the supervisor brings back is shown again, with its node and its traffic', async () => {
  await loseTunnel(MINUTE);
  screen.expectUpOn(FIRST_ROW);
  expect(screen.toasts).toEqual([UNSTABLE]);
  await screen.expectTrafficShown();
});

test('one that was lost and brought back in a pocket is no news by the time that the user is back', async () => {
  const { engine, plain, toasts } = screen;
  changeAppState('background');
  engine.aliveBeat('silent');
  engine.killNodes(...plain.nodes.list.map(({ ip }) => ip));
  await loseTunnel(4 * MINUTE);
  // Without addresses no node is dead any more, so the change to Wi-Fi finds something to connect
  // to.
  engine.killNodes();
  moveTo('wifi');
  await pass(MINUTE);
  changeAppState('active');
  await pass(10_000);
  // The reconnect may end on any row, so the expected one is read from the supervisor.
  screen.expectUpOn(reconnectManager.supervisedNode?.regionId ?? 0);
  // Both the loss and the failure go through `tellOfReconnect`, which is silent unless the app is
  // active.
  expect(toasts).toEqual([]);
});

test('one that the supervisor moves to another node asks for the address of that one', async () => {
  const { engine, hear, inputs, plain, store } = screen;
  // These stand in for the screen's own functions, so that the calls can be counted.
  const [forget, refetch] = [jest.fn(), jest.fn()];
  hear({ publicIp: { ...inputs.get().publicIp, forget, refetch } });
  engine.killNodes(plain.nodes.withId(FIRST_ROW).ip);
  changeAppState('background');
  await pass(10_000);
  changeAppState('active');
  await pass(3 * MINUTE);
  expect(store.get()).toMatchObject({ isVpnConnected: true, connectedRegion: 202 });
  // The tunnel was never shown as down, so the connected row goes straight from the first one to
  // 202, and that difference asks for the address once.
  expect([forget.mock.calls.length, refetch.mock.calls.length]).toEqual([1, 1]);
});

test('one that comes back by itself is shown on its own node, whichever row the user has picked meanwhile', async () => {
  const { engine, store, actions } = screen;
  engine.stopTunnel('crashed');
  await pass(5_000);
  await Promise.all([actions.legacy.switchRegion(202), pass(0)]);
  // The tunnel is opened on the engine itself, past the dashboard and the supervisor; the focus
  // below is what makes the screen look at it.
  await Promise.all([vedo().open(), pass(1_000)]);
  actions.follow.handleFocus();
  await pass(MINUTE);
  // The two rows differ on purpose: the connected one follows the tunnel, the selected one the
  // user's pick.
  expect(store.get()).toMatchObject({ isVpnConnected: true, connectedRegion: FIRST_ROW, selectedRegion: 202 });
});

test('a connect by hand that fails leaves no tunnel of the reconnect that it took over from', async () => {
  const { engine, store } = screen;
  engine.aliveBeat('silent');
  // Two takes in the tunnel that is lost and the one that the reconnect opens, so the second comes
  // up but cannot pass its check.
  engine.killTunnels(2);
  await loseTunnel(4_000);
  // It is up, and being looked at.
  expect([engine.state().status, store.get().reconnectState]).toEqual(['connected', 'reconnecting']);
  // Only the next build fails, which is that of the connect by hand; the reconnect has already
  // built its own.
  engine.playNext('buildEngineProfile', { fails: 'sing_box_dial_error' });
  await screen.connect(undefined, 30_000);
  screen.expectDown();
});

test('after a fall-over the new node is the connected one', async () => {
  screen.engine.killNodes(screen.plain.nodes.withId(FIRST_ROW).ip);
  screen.engine.aliveBeat('silent');
  await loseTunnel(3 * MINUTE);
  // The fall-back is the very row that the next line rules out, so a supervisor without a node
  // fails the test.
  const regionId = reconnectManager.supervisedNode?.regionId ?? FIRST_ROW;
  expect(regionId).not.toBe(FIRST_ROW);
  screen.expectUpOn(regionId);
  expect(screen.toasts).toContain('当前节点异常，正在切换...');
});

test('a failure is told, and a tunnel that works again afterwards is shown', async () => {
  const { engine, store, toasts, actions } = screen;
  engine.aliveBeat('silent');
  engine.killNodes(...screen.plain.nodes.list.map(({ ip }) => ip));
  await loseTunnel(4 * MINUTE);
  // The last attempt has left a tunnel that carries nothing.
  expect(engine.state().status).toBe('connected');
  actions.follow.handleFocus();
  await pass(10_000);
  // The engine still says connected, yet the focus must not turn a dead tunnel into one that is
  // shown as up.
  expect(store.get()).toMatchObject({ reconnectState: 'failed', isVpnConnected: false, connectedRegion: null });
  expect(toasts.at(-1)).toBe('连接中断，请手动重连');

  engine.killNodes();
  moveTo('wifi');
  await pass(MINUTE);
  screen.expectUpOn(reconnectManager.supervisedNode?.regionId ?? 0);
  await screen.expectTrafficShown();
});

test("a tunnel that paused for a network's login page is shown again once it is back", async () => {
  const portal = (action: string) => screen.engine.marker(CAPTIVE_ACTION_TAG, { action, state: 'confirmed_portal' });
  portal('pause_request');
  await pass(10_000);
  expect(screen.store.get().isVpnConnected).toBe(false);
  portal('resume_request');
  await pass(5_000);
  screen.expectUpOn(FIRST_ROW);
  await screen.expectTrafficShown();
});

test('a reconnect that meets a login page is not shown as going on, however long the page takes', async () => {
  const { engine, service, store } = screen;
  const portal = (action: string) => engine.marker(CAPTIVE_ACTION_TAG, { action, state: 'confirmed_portal' });
  await loseTunnel(1_000);
  expect(store.get().reconnectState).toBe('reconnecting');
  portal('pause_request');
  await pass(10_000);
  // Here 'connected' only means that no reconnect is going on; `isVpnConnected` tells whether
  // there is a tunnel.
  const shown = { isVpnConnected: false, reconnectState: 'connected' };
  expect(store.get()).toMatchObject(shown);
  changeAppState('background');
  await pass(MINUTE);
  changeAppState('active');
  // The resume cannot get a ticket, so the tunnel stays away for the five minutes, and even that
  // may not be told as a reconnect or a failure.
  service.faults.set(ROUTES.ticket, { status: 503 });
  portal('resume_request');
  await pass(5 * MINUTE);
  expect(store.get()).toMatchObject(shown);
  expect(screen.toasts).toEqual([UNSTABLE]);
});

test('a tunnel that does not carry the video site is rebuilt on another protocol, and stays shown', async () => {
  const { service, actions } = screen;
  await Promise.all([actions.close.handleStop(), pass(1_000)]);
  // The probe's address answers only through a tunnel that carries traffic, while the video site
  // fails on any way, even after the rebuild.
  service.faults.set(TCP_PROBE_TARGET_IP, { transport: 'refused', when: ({ way }) => !way?.carries });
  service.faults.set(VIDEO_SITE_URL, { transport: 'reset' });
  await screen.connect(205, MINUTE);
  // The list has to match in length too: the site stays out of reach, and still there is just one
  // rebuild.
  expect(logged('[autoProtocolSwitch] rebuild result')).toMatchObject([{ applied: true, forceProtocol: 'vless-reality' }]);
  screen.expectUpOn(205);
  await screen.expectTrafficShown();
});

describe('an allowance that is found used up during a reconnect', () => {
  async function useUp(): Promise<void> {
    const { service, engine } = screen;
    service.faults.set(ROUTES.ticket, REFUSALS.quotaExceeded);
    // Connect, wait and dead tunnel take 0:30 + 9:00 + 0:20 = 9:50 of the ticket's ten minutes.
    // The two minutes after the change of network run past its end, and a new ticket is refused.
    await pass(9 * MINUTE);
    engine.aliveBeat('silent');
    engine.killTunnels();
    await pass(20_000);
    moveTo('cellular');
    await pass(2 * MINUTE);
    expect(screen.toasts).toContain('今日流量已用完');
    expect(screen.toasts).not.toContain('连接中断，请手动重连');
  }

  test('ends the connection and its supervision', async () => {
    await useUp();
    screen.expectDown();
  });

  test('leaves the tunnel shown when it cannot be closed, and is told once', async () => {
    // The close fails, so `quotaStopPending` stays set, and the refusals that follow return before
    // their toast.
    screen.engine.play('boxClose', { answer: { stage: 'fail_closed' } });
    await useUp();
    expect(screen.toasts.filter((text) => text === '今日流量已用完')).toHaveLength(1);
    expect([screen.store.get().isVpnConnected, screen.engine.state().status]).toEqual([true, 'connected']);
  });

  test('and is renewed hides no later failure', async () => {
    const { engine, service, plain, store } = screen;
    engine.play('boxClose', { answer: { stage: 'fail_closed' } });
    await useUp();
    engine.reset();
    service.faults.clear();
    moveTo('wifi');
    await pass(MINUTE);
    // Reaching 'connected' clears `quotaStopPending`; otherwise the failure below would leave the
    // tunnel shown as up.
    expect(store.get()).toMatchObject({ reconnectState: 'connected', isVpnConnected: true });
    engine.killNodes(...plain.nodes.list.map(({ ip }) => ip));
    moveTo('cellular');
    await pass(3 * MINUTE);
    expect(store.get()).toMatchObject({ reconnectState: 'failed', isVpnConnected: false });
  });
});
