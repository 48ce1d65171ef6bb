/*
 * Plays switches of node and routing mode through a connected dashboard, with the service, the
 * engine, the app state and the passing of time under the tests' control. Each test starts from a
 * fresh connection on the first node. Faults on the ticket route shape the build of a profile, and
 * plays on the engine shape what happens once the profile is handed over. The checks look at the
 * node the tunnel ends on, the stored choice, the toasts and the logs.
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
import { changeAppState } from '@/tests/platform/app-state';
import { NODES_ROUTE } from '@/tools/service/nodes';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { reportLogs } from '@/utils/logs/report';
import { CONCURRENT_LIMIT_TOAST } from '@/utils/member-api';
import { APP_VERSION_TOO_OLD_TOAST } from '@/utils/member-connection/connect';
import { recordMemberNodeDenied } from '@/utils/member-connection/node-cooldown';
import { getPreferredRoutingModeSync } from '@/utils/routing/mode';
import { vedo } from '@/utils/tunnel/engine';
import { manualNodeId, NO_CHOICE } from '../state';
import { dashboardView } from '../view/view';

const BUSY = 'VPN 操作进行中，请稍候';
const SWITCHED = '已切换节点';
const STILL_ON_OLD_NODE = '切换节点失败，仍在原节点';
const REFUSED = { refuse: 'VALIDATION_FAILED' };

let screen: ConnectedDashboard;

beforeEach(async () => {
  screen = await connectDashboard();
});
afterEach(() => screen.leave());

const tapNode = (nodeId: number) => screen.actions.switch.handleKeloSelectNode(nodeId);
const tapSmartMode = () => screen.actions.switch.handleKeloSelectRoutingMode('smart');
/**
 * Works for a single request, so later tickets come without delay.
 */
const delayNextTicket = (delayMs: number) => screen.service.faults.set(TICKET_ROUTE, { delayMs, times: 1 });
/**
 * Calls without a second argument, or without a lastError, drop out.
 */
const failureReports = () =>
  jest.mocked(reportLogs).mock.calls.flatMap(([, { lastError } = {}]) => (lastError ? [lastError] : []));

/**
 * Replaces the whole map: a node that is not named here counts as not measured and ranks last.
 */
function measure(latencies: Record<number, number>): void {
  const readings = Object.entries(latencies).map(([id, latency]) => [id, { latency, measuring: false }] as const);
  const latencyMap = Object.fromEntries(readings);
  screen.hear({ latencies: { ...screen.inputs.get().latencies, latencyMap, getRawLatencySnapshot: () => latencyMap } });
}

describe('a tap on a node', () => {
  test('moves the tunnel to the last of quick taps, and the new one is looked after', async () => {
    const { engine, hear, inputs, store, toasts } = screen;
    const refetch = jest.fn();
    hear({ publicIp: { ...inputs.get().publicIp, refetch } });
    const wakeBefore = engine.renewWakeAt() ?? Infinity;
    tapNode(103);
    await pass(200);
    // Comes 200 ms after the first tap, inside the debounce of 350 ms, so the first timer is
    // cancelled and a single ticket is asked for.
    tapNode(104);
    await pass(6_000);
    screen.expectUpOn(104);
    expect([screen.ticketRequests(), toasts]).toEqual([1, [SWITCHED]]);
    expect(store.get().choice).toEqual({ nodeId: 104, by: 'member' });
    expect(fired('vpn579-node-switched')).toMatchObject([{ from_node_id: FIRST_NODE, reason: 'switch_manual' }]);
    expect(refetch).toHaveBeenCalledTimes(1);
    expect(engine.renewWakeAt()).toBeGreaterThan(wakeBefore);
    // A change of network now reopens the tunnel once more. Together with the switch that makes
    // two reopens, and shows that the new tunnel is watched like the old one.
    moveTo('cellular');
    await pass(3_000);
    expect(screen.reopens()).toBe(2);
  });

  test.each([
    ['', () => undefined],
    [' and a refresh comes before it', () => void screen.actions.ticket.performMemberTicketRefresh('invalid')],
  ])('counts also when he puts the phone away at once%s', async (_, interrupt) => {
    // The ticket outlasts the tap, so the work is still under way when the app goes to the
    // background. In the second row the refresh starts during the debounce, and the switch has to
    // wait for its end.
    delayNextTicket(600);
    tapNode(104);
    changeAppState('background');
    interrupt();
    await pass(5_000);
    expect(screen.timers.isFrozen()).toBe(true);
    screen.expectUpOn(104);
  });

  test('is taken back by a tap on the connected one', async () => {
    tapNode(104);
    tapNode(FIRST_NODE);
    await pass(2_000);
    // Two seconds are well past the debounce, so no ticket request means that the first tap's
    // timer never led to a switch.
    expect([screen.ticketRequests(), manualNodeId(screen.store.get())]).toEqual([0, FIRST_NODE]);
  });

  test('is the only one that counts while its switch runs, and the old tunnel carries meanwhile', async () => {
    delayNextTicket(3_000);
    tapNode(104);
    tapSmartMode();
    await pass(1_000);
    // The switch starts at 350 ms and its ticket takes 3 s, so at 1 s the profile is still being
    // built and the old tunnel has to carry the traffic.
    expect(screen.store.get()).toMatchObject({ memberSwitchTarget: 104, reconnectState: 'reconnecting' });
    expect(screen.engine.way()?.carries).toBe(true);
    tapNode(103);
    tapSmartMode();
    void screen.actions.switch.handleKeloSmartSelect();
    moveTo('cellular');
    await pass(10_000);
    screen.expectUpOn(104);
    // One reopen belongs to the switch itself; the change of network in the middle of it adds
    // none.
    expect([screen.reopens(), manualNodeId(screen.store.get())]).toEqual([1, 104]);
    // Four taps are turned away: the mode tap during the debounce, then a node, a mode and the
    // smart choice while the switch runs.
    expect(screen.toasts).toEqual([BUSY, BUSY, BUSY, BUSY, SWITCHED]);
  });

  test('that is no longer listed leads to another one, and the pick is dropped once the list shows it', async () => {
    const { service, store, toasts } = screen;
    service.state.nodes.list.splice(0, 4);
    tapNode(104);
    await pass(500);
    // While the node list cannot be loaded, nothing shows that 104 is gone, so the pick has to
    // stay. It falls only after the route is mended.
    const mend = service.faults.set(NODES_ROUTE, REFUSED);
    await pass(1_000);
    mend();
    expect(manualNodeId(store.get())).toBe(104);
    await pass(3_000);
    screen.expectUpOn(105);
    expect(store.get().choice).toEqual(NO_CHOICE);
    expect(toasts).toEqual([SWITCHED, '所选节点已不可用，已切换为智能选择']);
  });

  // The tap comes at 100 ms and its first look at 450 ms. After that a request looks again every
  // 500 ms, at most 20 times, so the last look is at 10,450 ms. A refresh from 200 ms that takes 3
  // s ends in time; one that takes 11 s does not. A lead of -100 starts the refresh at 0, before
  // the tap.
  test.each([
    ['just before a short refresh waits for it', 100, 3_000, 104, SWITCHED],
    ['just before a long refresh is dropped', 100, 11_000, FIRST_NODE, STILL_ON_OLD_NODE],
    ['during a refresh is turned away', -100, 3_000, FIRST_NODE, BUSY],
  ])('%s', async (_, leadMs, refreshMs, nodeId, toast) => {
    delayNextTicket(refreshMs);
    setTimeout(() => tapNode(104), 100);
    setTimeout(() => void screen.actions.ticket.performMemberTicketRefresh('invalid'), 100 + leadMs);
    await pass(2_000);
    // A deferred switch already shows its target while it waits; a tap that was turned away leaves
    // none.
    expect(screen.store.get().memberSwitchTarget).toBe(toast === BUSY ? null : 104);
    await pass(15_000);
    screen.expectUpOn(nodeId);
    expect(screen.toasts).toEqual([toast]);
  });

  test('comes to nothing when a reconnect begins before its switch', async () => {
    moveTo('cellular');
    // The tap at 1,400 ms would be acted on at 1,750 ms. The reconnect begins in between, so the
    // request finds another rebuild running and is dropped, and the choice goes back to what it
    // was.
    await pass(1_400);
    tapNode(104);
    await pass(5_000);
    screen.expectUpOn(FIRST_NODE);
    expect([screen.toasts, screen.store.get().choice]).toEqual([[STILL_ON_OLD_NODE], NO_CHOICE]);
  });
});

test('the smart choice moves the tunnel to the nearest node, and then has nothing to do', async () => {
  const { actions, store, toasts } = screen;
  measure({ [FIRST_NODE]: 90, 103: 35 });
  // Makes the first node a manual pick, so the null at the end proves that the smart choice
  // cleared it.
  tapNode(FIRST_NODE);
  // The first tap moves from 90 ms to 35 ms; the second finds the tunnel already on 103 and only
  // says so.
  for (let tap = 0; tap < 2; tap++) await Promise.all([actions.switch.handleKeloSmartSelect(), pass(2_000)]);
  screen.expectUpOn(103);
  expect([toasts, manualNodeId(store.get())]).toEqual([[SWITCHED, '已是最佳节点'], null]);
});

test('the other routing mode is put into force, kept for later, and survives a move', async () => {
  const { engine, store, toasts } = screen;
  // The node stays the same in a mode switch, so a different running object is what shows that the
  // tunnel was replaced.
  const before = engine.state().running;
  tapSmartMode();
  expect(store.get().pendingTarget).toBe('smart');
  await pass(2_000);
  screen.expectUpOn(FIRST_NODE);
  expect([engine.state().running === before, getPreferredRoutingModeSync()]).toEqual([false, 'smart']);
  // A tap on the mode already in force adds no toast, and the node tap right after it still goes
  // through.
  tapSmartMode();
  tapNode(104);
  await pass(2_000);
  expect(store.get().effectiveRoutingMode).toBe('smart');
  expect(toasts).toEqual(['正在切换模式…', '已切换至智能模式，绕过大多数本地网络。', SWITCHED]);
});

describe('a switch that fails', () => {
  const taps = { node: () => tapNode(104), mode: tapSmartMode };

  test('is tried again after 1, 2 and 4 s', async () => {
    // Three refusals use up the first three rounds, and the fourth succeeds.
    screen.service.faults.set(TICKET_ROUTE, { ...REFUSED, times: 3 });
    tapNode(104);
    await pass(10_000);
    const starts = logged('[VPN592] switch.round').map(({ startedAt }) => Date.parse(String(startedAt)));
    // Counted from the first round: the waits of 1, 2 and 4 s add up to starts at 1, 3 and 7 s.
    expect(starts.map((at) => at - Math.min(...starts))).toEqual([0, 1_000, 3_000, 7_000]);
    screen.expectUpOn(104);
  });

  // The connection limit ends the switch after its first round; the other refusals go through all
  // four.
  test.each([
    ['node', 'VALIDATION_FAILED', 4, STILL_ON_OLD_NODE],
    ['mode', 'VALIDATION_FAILED', 4, '切换失败，已恢复原模式'],
    ['node', 'CONCURRENT_CONNECTION_LIMIT', 1, CONCURRENT_LIMIT_TOAST],
    ['node', 'APP_VERSION_TOO_OLD', 4, APP_VERSION_TOO_OLD_TOAST],
    ['node', 'MEMBER_V3_MATERIALIZATION_PENDING', 4, '帐号连接设置同步中 · 仍在原节点，请稍候再试'],
  ] as const)('to another %s with %s keeps the old tunnel after %i rounds', async (tap, refuse, rounds, toast) => {
    screen.service.faults.set(TICKET_ROUTE, { refuse });
    taps[tap]();
    await pass(20_000);
    screen.expectUpOn(FIRST_NODE);
    expect([logged('[VPN592] switch.round').length, screen.toasts.at(-1)]).toEqual([rounds, toast]);
    // The tapped mode does not remain as the preference when its switch fails.
    expect(screen.store.get()).toMatchObject({ reconnectState: 'connected', preferredRoutingMode: 'global' });
    // Four failed rounds still make one report, as they belong to one attempt.
    expect(failureReports()).toEqual([expect.stringContaining(refuse)]);
  });

  test.each([
    ['the engine rejects the profile', () => screen.engine.playNext('setProfile', { fails: 'config_empty' })],
    ['its build never ends', () => jest.spyOn(vedo(), 'buildNodeProfile').mockReturnValue(new Promise(() => null))],
  ])('because %s keeps the old tunnel too, without another round', async (_, prepare) => {
    prepare();
    tapNode(104);
    // Long enough for the build that never settles to run into its time limit.
    await pass(125_000);
    screen.expectUpOn(FIRST_NODE);
    // A single ticket request shows that neither failure led to a second round.
    expect([screen.ticketRequests(), screen.toasts]).toEqual([1, [STILL_ON_OLD_NODE]]);
  });

  // Here the switch counts as having reached the engine. A setProfile that never settles is
  // treated like a failed open: the old tunnel is given up.
  test.each([
    ['node', 'setProfile', { neverSettles: true }, '切换节点失败，请重试', 104, '日本 02'],
    ['node', 'boxOpen', { fails: 'sing_box_dial_error' }, '切换节点失败，请重试', 104, '日本 02'],
    ['mode', 'boxOpen', { fails: 'sing_box_dial_error' }, '切换失败，连接已断开', FIRST_NODE, '香港 01'],
  ] as const)('to another %s because %s ends with %j costs the tunnel, which comes back where the member wanted it', async (...row) => {
    const [tap, operation, play, toast, nodeId, name] = row;
    const { store, inputs, actions } = screen;
    // Pins the first node, so the rows can tell where the choice went: a node switch moves it on
    // to 104, a mode switch leaves it.
    tapNode(FIRST_NODE);
    const named: unknown[] = [];
    // Collects names as the overlay changes, because at the end the tunnel is up again and the
    // error may no longer be on the screen.
    store.watch(
      ({ overlay }) => overlay,
      () => {
        const { overlay } = dashboardView({ state: store.get(), inputs: inputs.get(), actions });
        if (overlay?.name === 'connError') named.push(overlay.props.serverName);
      },
    );
    screen.engine.playNext(operation, play);
    taps[tap]();
    await pass(70_000);
    screen.expectUpOn(nodeId);
    expect([screen.toasts.at(-1), getPreferredRoutingModeSync()]).toEqual([toast, 'global']);
    // The error appears once, and names the node to which the next connect will go.
    expect(named).toEqual([name]);
  });
});

describe('a switch that is overtaken', () => {
  /** Round 1 fails at 350 ms, round 2 builds from 1,350, the profile loads from 2,350 and opens from 3,350. */
  async function tapAndPass(ms: number): Promise<void> {
    // Both faults sit on the same route and work once. The refusal, set last, strikes round 1 and
    // the delay is left for round 2, which gives the times above.
    delayNextTicket(1_000);
    screen.service.faults.set(TICKET_ROUTE, { ...REFUSED, times: 1 });
    screen.engine.playNext('setProfile', { delayMs: 1_000 });
    tapNode(104);
    await pass(ms);
  }

  // The stop falls, in order, into the debounce, the wait between rounds, the build, the loading
  // of the profile and the opening. In the first row no switch has begun yet, so nothing is logged
  // as aborted.
  test.each([
    [100, []],
    [1_000, ['before_round']],
    [2_000, ['after_build']],
    [3_000, ['after_set_profile']],
    [3_500, ['post_open']],
  ])('by a stop after %i ms ends quietly: %j', async (afterMs, places) => {
    await tapAndPass(afterMs);
    void screen.actions.close.handleStop();
    await pass(5_000);
    // A change of network would reopen a tunnel that is still looked after; after a stop it must
    // not.
    moveTo('cellular');
    await pass(5_000);
    screen.expectDown();
    expect(logged('[VPN592] switch.aborted_by_user').map(({ at }) => at)).toEqual(places);
    expect([screen.toasts, failureReports()]).toEqual([[], []]);
  });

  test.each([100, 2_000])('by the end of the quota after %i ms does not open the tunnel again', async (afterMs) => {
    // The close takes 2 s, so the mode tap 500 ms after it began still meets a busy tunnel and is
    // answered with the busy toast.
    screen.engine.playNext('boxClose', { delayMs: 2_000 });
    await tapAndPass(afterMs);
    void screen.actions.close.closeVpn('quota_expired');
    await pass(500);
    tapSmartMode();
    await pass(10_000);
    screen.expectDown();
    // No reopen may happen even in the 100 ms case, where the close begins before the debounce has
    // run out.
    expect([screen.reopens(), screen.toasts, screen.store.get().reconnectState]).toEqual([0, [BUSY], 'idle']);
  });
});

describe('the last pick', () => {
  async function disconnect(): Promise<void> {
    void screen.actions.close.handleUserDisconnect();
    await pass(1_000);
  }

  test('counts from the tap, whatever becomes of its switch', async () => {
    // The ticket never comes, so the switch is still unfinished when he disconnects. The next
    // connect goes to 104 although the tunnel never reached it.
    screen.service.faults.set(TICKET_ROUTE, { transport: 'stall', times: 1 });
    tapNode(104);
    await pass(2_000);
    await disconnect();
    screen.actions.connect.handleKeloConnect();
    await pass(2_000);
    screen.expectUpOn(104);
  });

  // After 500 ms the tunnel to 103 is still opening and the picks wait for its end; after 5 s it
  // is up and they are ordinary switches.
  test.each([
    ['while the app connects', 500],
    ['over the running tunnel', 5_000],
  ])('%s gives way to what the tunnel was opened with when it is refused', async (_, afterMs) => {
    const { actions, engine, service, store, toasts } = screen;
    await disconnect();
    tapNode(103);
    engine.playNext('boxOpen', { delayMs: 1_000 });
    actions.connect.handleKeloConnect();
    await pass(afterMs);
    // Set only now, so the connect to 103 gets its ticket and just the later switch is refused.
    service.faults.set(TICKET_ROUTE, REFUSED);
    // Two picks in a row: the choice must go back to 103, with which the tunnel was opened, and
    // not to 105, which was merely waiting when 104 was tapped.
    tapNode(105);
    tapNode(104);
    await pass(20_000);
    screen.expectUpOn(103);
    expect([store.get().choice, toasts]).toEqual([{ nodeId: 103, by: 'member' }, [STILL_ON_OLD_NODE]]);
  });

  test('may be the smart choice, also while the app connects', async () => {
    const { actions, engine } = screen;
    measure({ 103: 35, 104: 90 });
    await disconnect();
    tapNode(104);
    engine.playNext('boxOpen', { delayMs: 1_000 });
    actions.connect.handleKeloConnect();
    await pass(500);
    // Comes while the connect to 104 is still opening. The tunnel then moves on to 103, the nearer
    // one with 35 ms against 90.
    void actions.switch.handleKeloSmartSelect();
    await pass(5_000);
    screen.expectUpOn(103);
  });

  test("is not lost to a switch of the app's own", async () => {
    tapNode(104);
    // The guard for manual picks does not apply, as the tunnel is still on the first node. The app
    // is held back because the member's tap is waiting for its turn.
    expect(screen.actions.switch.escalationSwitch('event_bus_probe', 2)).toBe(false);
    await pass(2_000);
    screen.expectUpOn(104);
  });
});

describe('content that keeps failing', () => {
  const escalate = () => screen.actions.switch.escalationSwitch('event_bus_probe', 2);
  const cool = (nodeId: number) => recordMemberNodeDenied(nodeId, { deniedLines: 999, deniedConns: 9, reason: 'test' });

  test('leads to the nearest other node that is healthy and has not turned the member away', async () => {
    // The connected node is the fastest but is left out, 109 loses despite its 10 ms because it is
    // not healthy, and 103 is cooling down. That leaves 104 with 30 ms ahead of 105 with 40.
    measure({ [FIRST_NODE]: 5, 109: 10, 103: 20, 104: 30, 105: 40 });
    cool(103);
    expect(escalate()).toBe(true);
    await pass(2_000);
    screen.expectUpOn(104);
    // A node that the app chose must not look like a manual pick, or it would hold the tunnel
    // there the next time.
    expect(manualNodeId(screen.store.get())).toBeNull();
  });

  test.each([
    ['all_candidates_cooled', () => screen.store.get().memberNodes.forEach(({ nodeId }) => cool(nodeId))],
    ['manual_node_selected', () => tapNode(FIRST_NODE)],
    ['busy', () => void screen.actions.ticket.performMemberTicketRefresh('invalid')],
  ])('leaves the tunnel on its node: %s', async (reason, prepare) => {
    prepare();
    expect(escalate()).toBe(false);
    // A minute leaves room for a delayed switch to show itself; none may come.
    await pass(MINUTE);
    screen.expectUpOn(FIRST_NODE);
    expect(logged('[MemberEscalation] member_reeval_escalation_skipped')).toMatchObject([{ reason }]);
  });
});
