/*
 * Checks the self-heal of a broken tunnel, first its decision rules alone and then the whole
 * course on a connected dashboard. The later tests script what the coming self-checks will find,
 * let a measured time pass, and read the markers, the toasts, the store and the number of reopens.
 * The lengths passed are chosen to stop within a certain stage, such as a check, the pause before
 * a second heal or a slow open, so a changed delay in the heal can break them.
 */
import { connectDashboard, FIRST_NODE, MINUTE } from '@/tests/fixtures/connected-dashboard';
import type { ConnectedDashboard } from '@/tests/fixtures/connected-dashboard';
import { pass } from '@/tests/fixtures/dashboard';
import { fired } from '@/tests/fixtures/fired-markers';
import { changeAppState } from '@/tests/platform/app-state';
import { keepAwake } from '@/tests/platform/timers';
import type { Fault } from '@/tools/service/faults';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { reportLogs } from '@/utils/logs/report';
import { noteMemberPendingBackoff } from '@/utils/member-connection/backoff';
import { getCooledMemberNodeIds } from '@/utils/member-connection/node-cooldown';
import { vedo } from '@/utils/tunnel/engine';
import { decideVpn413Heal, type Vpn413HealInput } from './rules';

/** How long a self-check takes to find a tunnel broken. */
const BROKEN_MS = 20_000;
const UNHEALED = '连接异常，已断开，请重新连接';

test('of all that speaks against a heal, the first reason decides', () => {
  // The merge below replaces inFlight as a whole, so a step must name again the flag that it is
  // meant to beat, next to its own.
  const inFlight = { heal: false, memberSwitch: false, memberReconnect: false, busy: false };
  // Starts one below each limit, with 1 consecutive and 3 global heals, which must still heal; the
  // steps then raise them to 2 and 4.
  let input: Vpn413HealInput = {
    ...{ verdict: 'broken', aborted: false, unavailable: false, origin: 'first_connect' },
    ...{ openSeq: 1, latestOpenSeq: 1, loadSeq: 1, latestLoadSeq: 1 },
    ...{ appState: 'active', isVpnConnected: true, terminalClosePending: false, inFlight, sessionTerminal: false },
    ...{ consecutiveHealCount: 1, globalHealCount: 3, rateLimitRemainMs: null },
  };
  // From the last rule to the first; each change stays, so every reason must beat all those above it here.
  const steps: [Partial<Vpn413HealInput>, string][] = [
    [{}, 'heal broken'],
    [{ rateLimitRemainMs: 0 }, 'heal broken'],
    [{ rateLimitRemainMs: 1 }, 'defer rate_limited'],
    [{ globalHealCount: 4 }, 'terminal global_limit'],
    [{ consecutiveHealCount: 2 }, 'terminal consecutive_limit'],
    [{ inFlight: { ...inFlight, busy: true } }, 'defer in_flight_busy'],
    [{ inFlight: { ...inFlight, busy: true, memberReconnect: true } }, 'defer in_flight_reconnect'],
    [{ inFlight: { ...inFlight, memberReconnect: true, memberSwitch: true } }, 'defer in_flight_switch'],
    [{ inFlight: { ...inFlight, memberSwitch: true, heal: true } }, 'defer in_flight_heal'],
    [{ appState: 'background' }, 'defer not_foreground'],
    [{ isVpnConnected: false }, 'defer ui_not_connected'],
    [{ terminalClosePending: true }, 'skip terminal_close_pending'],
    [{ sessionTerminal: true }, 'skip session_terminal'],
    [{ verdict: 'unknown' }, 'skip verdict_unknown'],
    [{ verdict: 'ok' }, 'skip verdict_ok'],
    [{ unavailable: true }, 'skip unavailable'],
    [{ aborted: true }, 'skip aborted'],
    [{ latestLoadSeq: 2 }, 'skip stale_load'],
    [{ latestOpenSeq: 2 }, 'skip superseded'],
    [{ origin: 'diagnostic' }, 'skip diagnostic_test'],
  ];
  for (const [change, expected] of steps) {
    // Near the end the input is stale, aborted, unavailable and rate limited all at once, and the
    // diagnostic origin must still win.
    input = { ...input, ...change };
    const { action, reason } = decideVpn413Heal(input);
    expect(`${action} ${reason}`).toBe(expected);
  }
});

describe('a tunnel that fails its self-check', () => {
  let screen: ConnectedDashboard;

  const marked = (phase: string) => fired('vpn413-self-heal').filter((marker) => marker['phase'] === phase);
  // Trigger and reason in one string, such as 'selfcheck broken', tell both why a report was
  // looked at and what came of it.
  const decisions = () => marked('decision').map(({ trigger, reason }) => `${trigger} ${reason}`);
  // Keeps only the log reports that carry a vpnStatus, as the one for an unhealed tunnel does.
  const unhealedReports = () => jest.mocked(reportLogs).mock.calls.filter(([, details]) => details?.vpnStatus);

  /** The running tunnel is checked anew and found broken; the later ones are as given. */
  function breakTunnel(...later: ('ok' | 'broken')[]): void {
    // The results are queued before the check starts: the first is for the running tunnel, the
    // next ones for the tunnels that heals open. Without later ones, the tests count on every
    // further check being broken.
    screen.engine.connections('broken', ...later);
    vedo().runTunTcpSelfcheckNow('open');
  }

  beforeEach(async () => {
    screen = await connectDashboard();
  });
  afterEach(() => screen.leave());

  test('is closed and opened anew on its node and in its mode, and the next check tells that it helped', async () => {
    const refetch = jest.fn();
    screen.hear({ publicIp: { ...screen.inputs.get().publicIp, refetch } });
    const close = jest.spyOn(vedo(), 'close');
    // The preference changes while the tunnel runs in global mode. The heal must keep the running
    // mode, so 'global' is expected at the end.
    screen.store.set({ preferredRoutingMode: 'smart' });
    breakTunnel('ok');
    // Just past the end of the check the heal is under way, and the screen still has to show a
    // connection.
    await pass(BROKEN_MS + 100);
    expect(screen.store.get()).toMatchObject({ isVpnConnected: true, reconnectState: 'reconnecting' });

    await pass(6_000);
    screen.expectUpOn(FIRST_NODE);
    expect([close.mock.calls, screen.reopens(), screen.toasts]).toEqual([[['vpn413_self_heal']], 1, []]);
    const phases = fired('vpn413-self-heal').map(({ phase }) => phase);
    // The last decision belongs to the check of the new tunnel, which gives the heal its result
    // first and is then decided on like any other.
    expect(phases).toEqual(['decision', 'start', 'closed', 'built', 'opened', 'result', 'decision']);
    expect(marked('result')).toMatchObject([{ heal_id: expect.stringMatching(/^\w+-\w+-h1$/), outcome: 'healed' }]);
    // The good check sets the consecutive count back, while the global one keeps the heal.
    expect(marked('decision').at(-1)).toMatchObject({ consecutive_count: 0, global_count: 1 });
    expect([refetch.mock.calls.length, screen.store.get().effectiveRoutingMode]).toEqual([1, 'global']);
  });

  test('and is healed counts against its node when that turns the member away', async () => {
    breakTunnel('ok');
    await pass(2 * BROKEN_MS + MINUTE);
    screen.service.state.tickets.terms.sameTicket = true;
    // The node turns the member away only after the heal has been verified, so the cooldown comes
    // from the denial and not from a failed heal.
    screen.service.state.tickets.denyingNodes.add(FIRST_NODE);
    await pass(MINUTE);
    expect([screen.store.get().lineUnavailable, getCooledMemberNodeIds()]).toEqual([true, [FIRST_NODE]]);
  });

  test('stays down when the system ends it before a heal begins', async () => {
    breakTunnel();
    await pass(2 * BROKEN_MS + 2_000);
    screen.engine.stopTunnel('revoked');
    await pass(MINUTE);
    screen.expectDown();
    // Two starts but one reopen: the second heal got as far as its start marker and opened
    // nothing.
    expect([screen.reopens(), marked('start').length]).toEqual([1, 2]);
  });

  test('ends the session the third time in a row, and is reported; a new connect may heal again', async () => {
    breakTunnel();
    // By now the second check has failed too, but the next heal is still in its pause, hence one
    // start.
    await pass(2 * BROKEN_MS + 4_000);
    expect([screen.reopens(), marked('start').length]).toEqual([1, 1]);
    await pass(BROKEN_MS + 2_000);
    screen.expectDown('connError');
    // The third broken check meets a consecutive count of 2 and ends the session. The toast is
    // there at once, the log report only after the next five seconds.
    expect([screen.reopens(), screen.toasts, unhealedReports()]).toEqual([2, [UNHEALED], []]);
    expect(marked('result')).toMatchObject([{ outcome: 'still_broken' }, { attempt: 2, outcome: 'still_broken' }]);
    await pass(5_000);
    const details = { vpnStatus: 'vpn413_unhealed:android', lastError: 'consecutive_limit:still_broken' };
    expect(unhealedReports()).toEqual([['auto', details]]);

    // The new tunnel breaks once and is then healed, which shows that the end of the old session
    // does not bind the new one.
    screen.engine.connections('broken', 'ok');
    void screen.actions.connect.handleStart();
    await pass(MINUTE);
    expect([screen.store.get().isVpnConnected, marked('result').at(-1)?.['outcome']]).toEqual([true, 'healed']);
  });

  const select = (by: 'app' | 'member') => screen.store.set({ choice: { nodeId: FIRST_NODE, by } });
  const tapOnPage = () => screen.actions.view.reconnectAfterError();
  // The error overlay is dismissed before the connect begins; the array only puts both calls into
  // one expression.
  const tapOnHome = () => void [screen.actions.view.dismissConnErrorOverlay(), screen.actions.connect.handleKeloConnect()];

  async function tapOnBestPlace(): Promise<void> {
    await screen.actions.switch.handleKeloSmartSelect();
    tapOnHome();
  }

  // Node 102 stands for being led elsewhere. Only the member's own pick, tried again from the
  // error page, returns to the first node; a tap on the best place gives that pick up.
  test.each([
    ['is left for a quarter of an hour', 'the page', () => undefined, tapOnPage, 102],
    ['is left for a quarter of an hour', 'home', () => undefined, tapOnHome, 102],
    ['and that the app has chosen is left', 'home', () => select('app'), tapOnHome, 102],
    ['and that the member has picked is tried again', 'the page', () => select('member'), tapOnPage, FIRST_NODE],
    ['and that the member has picked is left', 'the best place', () => select('member'), tapOnBestPlace, 102],
  ])('on a node that nothing heals %s by a tap on %s', async (_, where, choose, tap, nodeId) => {
    choose();
    // Three broken checks use up the two heals allowed in a row; the 'ok' is for the tunnel that
    // the tap opens.
    breakTunnel('broken', 'broken', 'ok');
    await pass(MINUTE + 10_000);
    screen.expectDown('connError');
    tap();
    await pass(10_000);
    screen.expectUpOn(nodeId);
    const cooled = fired('vpn316-member-node-cooldown').filter(({ action }) => action === 'entered');
    const marker = { winner_node: FIRST_NODE, denied_lines: 0, denied_conns: 0, flush_reason: 'unhealed' };
    expect(cooled).toMatchObject([marker]);
    // Landing on another node through a new connect must not be marked as a switch of nodes.
    expect(fired('vpn579-node-switched')).toEqual([]);
  });

  // The four rounds take 160 s, and the first heal starts about 20 s in. The last check ends 20 s
  // after the wait, so about 59:40 after that heal with 57 minutes and 60:40 with 58: the cases
  // lie on either side of an hour.
  test.each([
    [57, 'global_limit'],
    [58, 'broken'],
  ])('after four heals, on a new screen %i minutes later: %s', async (minutes, reason) => {
    // The ticket has to outlast the wait, or its end would disturb the tunnel before the last
    // check.
    screen.service.state.tickets.terms.lifeMs = 120 * MINUTE;
    for (let heals = 0; heals < 4; heals++) {
      breakTunnel('ok');
      await pass(2 * BROKEN_MS);
    }
    // The count of heals must survive the change of screens, or the 57 minute case would be
    // healed.
    screen.closeScreen();
    screen.openScreen();
    await pass(minutes * MINUTE);
    // Forgets the markers of the four heals, so that the first decision read below is that of the
    // last check.
    jest.clearAllMocks();
    breakTunnel('ok');
    await pass(BROKEN_MS + 2_000);
    expect([decisions()[0], screen.store.get().isVpnConnected]).toEqual([`selfcheck ${reason}`, reason === 'broken']);
  });

  const failTicket = (fault: Fault) => screen.service.faults.set(TICKET_ROUTE, fault);

  // Each row breaks the heal at another point: the ticket, the open, the profile, the missing node
  // or a refusal by the service. Only the refusal is expected to leave the tunnel down.
  test.each<[string, 'up' | 'down', () => unknown]>([
    ['MEMBER_TICKET_FAILED', 'up', () => failTicket({ status: 503, body: 'down', times: 1 })],
    ['VPN413_HEAL_FAILED', 'up', () => screen.engine.playNext('boxOpen', { fails: 'sing_box_dial_error' })],
    ['VPN413_HEAL_TIMEOUT_set_profile', 'up', () => screen.engine.playNext('setProfile', { neverSettles: true })],
    ['no_node', 'up', () => screen.store.set({ memberConnectedNodeId: null })],
    ['NOT_FOUND', 'down', () => failTicket({ refuse: 'NOT_FOUND' })],
  ])('whose heal fails with %s ends %s', async (code, end, arrange) => {
    arrange();
    breakTunnel('ok');
    await pass(2 * MINUTE);
    expect(marked('terminal')).toMatchObject([{ reason: 'heal_failed', outcome: `failed:${code}` }]);
    expect(screen.toasts[0]).toBe(UNHEALED);
    if (end === 'down') return screen.expectDown('connError');
    // Where a tunnel is up at the end, the one toast must be all that the member hears.
    expect([screen.store.get().isVpnConnected, screen.toasts]).toEqual([true, [UNHEALED]]);
  });

  describe('and is being healed', () => {
    const slowClose = () => screen.engine.playNext('boxClose', { delayMs: 3_000 });
    const slowTicket = () => screen.service.faults.set(TICKET_ROUTE, { delayMs: 3_000 });
    const slowOpen = () => screen.engine.playNext('boxOpen', { delayMs: 3_000 });
    const stop = () => screen.actions.close.handleUserDisconnect();
    const endQuota = () => screen.actions.close.closeVpn('quota_expired');

    test.each([
      ['user_stop', 'close', stop, slowClose],
      ['user_stop', 'build', stop, slowTicket],
      ['user_stop', 'open', stop, slowOpen],
      ['terminal_close', 'build', endQuota, slowTicket],
      ['terminal_close', 'open', endQuota, slowOpen],
    ])('stays down without a word after a %s during the %s', async (reason, stage, end, slowDown) => {
      slowDown();
      breakTunnel('ok');
      // One second into the heal, the stage stretched to three seconds is still running, so the
      // end falls into it. The stage in the result marker confirms that.
      await pass(BROKEN_MS + 1_000);
      void end();
      await pass(MINUTE);
      screen.expectDown();
      expect(marked('result')).toMatchObject([{ outcome: 'cancelled', reason, stage }]);
      // Whoever ends the connection on purpose gets neither the failure toast nor a terminal
      // marker.
      expect([screen.toasts, marked('terminal')]).toEqual([[], []]);
    });

    test('is rolled back when its open fails while no screen draws it, and comes back with the next one', async () => {
      const close = jest.spyOn(vedo(), 'close');
      screen.engine.playNext('boxOpen', { delayMs: 3_000, fails: 'sing_box_dial_error', works: true });
      breakTunnel('ok');
      await pass(BROKEN_MS + 1_000);
      // The open is still pending here and fails only after the screen has gone, so the rollback
      // has to run without one.
      screen.closeScreen();
      await pass(MINUTE);
      expect(close).toHaveBeenCalledWith('vpn413_self_heal_rollback');
      screen.expectDown('connError');
      // Nothing is tapped after this; opening the screen must be enough to bring the connection
      // back.
      screen.openScreen();
      await pass(5_000);
      screen.expectUpOn(FIRST_NODE);
    });

    test('comes up although the screen has gone, and the next one shows it', async () => {
      slowOpen();
      breakTunnel('ok');
      await pass(BROKEN_MS + 1_000);
      // The same moment as in the rollback test, but this open succeeds, and the new screen has to
      // find a tunnel that it did not see come up.
      screen.closeScreen();
      await pass(MINUTE);
      screen.openScreen();
      await pass(5_000);
      screen.expectUpOn(FIRST_NODE);
    });
  });

  test('is not healed while its quota closes it', async () => {
    breakTunnel();
    // The first heal has not helped, and the pause before the second ends during the close.
    await pass(2 * BROKEN_MS + 3_000);
    // The close takes longer than what is left of the pause, so the timer fires while the tunnel
    // is still closing.
    screen.engine.playNext('boxClose', { delayMs: 3_000 });
    void screen.actions.close.closeVpn('quota_expired');
    await pass(MINUTE);
    screen.expectDown();
    // The report does come back after its pause and is then turned down because of the pending
    // close. The single reopen is that of the first heal.
    expect([decisions().at(-1), screen.reopens()]).toEqual(['backoff_elapsed terminal_close_pending', 1]);
  });

  test('is not healed after its pause when another tunnel has taken its place', async () => {
    breakTunnel('broken', 'ok');
    // The check of the healed tunnel has failed and the pause before the next heal is running when
    // the member picks another node.
    await pass(2 * BROKEN_MS + 1_500);
    screen.actions.switch.handleKeloSelectNode(103);
    await pass(MINUTE);
    screen.expectUpOn(103);
    // The report still carries the number of the old open, so the pause ends in a skip and the
    // start of the first heal remains the only one.
    expect([marked('start').length, decisions()]).toEqual([1, expect.arrayContaining(['backoff_elapsed superseded'])]);
  });

  test.each([
    ['is left alone when the switch brings a new one', {}, 'deferred_superseded', 103],
    ['is healed when the switch fails', { refuse: 'CONCURRENT_CONNECTION_LIMIT' }, 'broken', FIRST_NODE],
  ])('during a switch %s', async (_, fault, reason, nodeId) => {
    screen.service.faults.set(TICKET_ROUTE, { ...fault, delayMs: 3_000, times: 2 });
    breakTunnel('ok');
    // The switch begins at 18 s and its ticket takes 3 s, so the check that ends at 20 s finds the
    // switch in flight and is deferred.
    await pass(BROKEN_MS - 2_000);
    screen.actions.switch.handleKeloSelectNode(103);
    await pass(MINUTE);
    // The end of the switch brings the report back. After a success it is about a tunnel that is
    // gone; after a refusal the old tunnel still runs and gets its heal.
    expect(decisions().slice(0, 2)).toEqual(['selfcheck in_flight_switch', `reevaluate_switch ${reason}`]);
    screen.expectUpOn(nodeId);
  });

  test('in the background is checked again at the return, and only then healed', async () => {
    breakTunnel('ok');
    await pass(BROKEN_MS - 1_000);
    // As on a phone whose timers something else keeps running.
    const letSleep = keepAwake();
    changeAppState('background');
    await pass(MINUTE);
    letSleep();
    changeAppState('active');
    await pass(BROKEN_MS - 1_000);
    // The new check began at the return and needs 20 s, so after 19 s there is still only the
    // decision from the background.
    expect([decisions(), screen.reopens()]).toEqual([['selfcheck not_foreground'], 0]);
    await pass(3_000);
    // The path shows that the heal rests on the new measurement and not on the report from the
    // background.
    expect([marked('decision')[1]?.['path'], screen.reopens()]).toEqual(['foreground_recheck', 1]);
  });

  test('waits while the service asks to be left alone', async () => {
    const refusal = { kind: 'rate_limited', intent: 'quick', userStart: false } as const;
    const body = { reason: 'rate_limited', retryAfterSeconds: 30 };
    noteMemberPendingBackoff({ ...refusal, nodeId: FIRST_NODE, body, now: Date.now() });
    breakTunnel('ok');
    // The check ends at 20 s with 10 s of the limit left, and the timer adds one more second. The
    // second look therefore comes at about 31 s, just after this point.
    await pass(30_000);
    expect(decisions()).toEqual(['selfcheck rate_limited']);
    await pass(MINUTE);
    expect([decisions()[1], screen.reopens()]).toEqual(['reevaluate_rate_limit_window_end broken', 1]);
  });
});
