/*
 * Checks how a connected member fares when a node denies the connection: when the notice appears
 * and goes, how many tickets are fetched, and when the tunnel is given up. The first table tries
 * the translation of a refresh's outcome alone. The other cases run a whole dashboard against a
 * simulated engine and ticket service: a case sets how the service or the node behaves, has
 * denials logged, moves time on with `pass`, and then reads the state, the requests, the toasts
 * and the log. `screen` is made anew before each of those cases, and the waits are built from the
 * grace and the fetch delay.
 */
import { connectDashboard, FIRST_NODE as NODE, loggedFrom, MINUTE } from '@/tests/fixtures/connected-dashboard';
import type { ConnectedDashboard } from '@/tests/fixtures/connected-dashboard';
import { pass } from '@/tests/fixtures/dashboard';
import { fired } from '@/tests/fixtures/fired-markers';
import { changeAppState } from '@/tests/platform/app-state';
import type { Fault } from '@/tools/service/faults';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import * as routes from '@/utils/backend/fetch';
import { APP_VERSION_TOO_OLD_TOAST } from '@/utils/member-connection/connect';
import { getCooledMemberNodeIds } from '@/utils/member-connection/node-cooldown';
import { vedo } from '@/utils/tunnel/engine';
import type { MemberTicketRefreshOutcome } from '../ticket/outcome';
import { createGiveUp } from './give-up';
import { toMemberRtOutcome } from './outcome';

// Spreading the real module into a plain object keeps its behaviour but makes its exports
// replaceable, so that `jest.spyOn(routes, ...)` can swap single functions further down. The
// exports of a compiled ES module often cannot be redefined.
jest.mock('@/utils/backend/fetch', () => ({ __esModule: true, ...jest.requireActual('@/utils/backend/fetch') }));

/**
 * For this long after a connection or a new ticket, denials bring no notice. Cases that reconnect
 * or switch must wait it out before they call `deny`.
 */
const GRACE_MS = 30_000;
/** A fetch follows its trigger within 10 s; one more for its new tunnel. */
const FETCH_MS = 11_000;
/**
 * The text names two automatic reconnections, which matches the two tickets counted before the
 * tunnel is given up.
 */
const GIVEN_UP = '节点拒绝了这次连接的授权，已自动重新连接 2 次仍然不行，请稍后再试或换一个服务器。';

type Outcome = Partial<MemberTicketRefreshOutcome>;
/**
 * Fills in what a row leaves out. With the code ODD and status 0 no given fact decides, so a row
 * such as `{ httpStatus: 500 }` shows what the status does by itself.
 */
const outcome = (facts: Outcome) => ({ code: 'ODD', nodeId: null, httpStatus: 0, ...facts });

// The clock stands at 1_000 and the current node is NODE, so a plain rate limit gives 1_000 +
// 60_000 = 61_000, and a hold of 30 minutes gives 1_000 + 1_800_000 = 1_801_000. Several rows
// differ in one fact to fix which one wins: NO_ENTITLEMENT with 403 means `no-entitlement`, but
// with `retry_later` added it means `retry-later`; APP_VERSION_TOO_OLD is `forbidden` with 403 and
// `other` with 400. A ticket that was fetched but not applied still counts as `new`.
test.each<[Outcome, object]>([
  [{ code: 'ok', nodeId: NODE }, { result: 'new' }],
  [{ code: 'ok', nodeId: 102 }, { result: 'switched', nodeId: 102 }],
  [{ code: 'MEMBER_REFRESH_TIMEOUT_open', nodeId: NODE, applyFailed: true }, { result: 'new' }],
  [{ code: 'same_ticket' }, { result: 'same' }],
  [{ code: 'throttled', throttledUntil: 42_000 }, { result: 'throttled', until: 42_000 }],
  [{ code: 'rate_limited' }, { result: 'throttled', until: 61_000 }],
  [{ code: 'MEMBER_RATE_LIMIT_WINDOW', boAction: 'retry_later' }, { result: 'throttled', until: 61_000 }],
  [{ code: 'in_flight' }, { result: 'busy' }],
  [{ code: 'not_connected' }, { result: 'cancelled' }],
  [{ code: 'MEMBER_NOT_LOGGED_IN', httpStatus: 403 }, { result: 'cancelled' }],
  [{ code: 'CONCURRENT_CONNECTION_LIMIT', boAction: 'retry_later' }, { result: 'throttled', until: 1_801_000 }],
  [{ code: 'TIMEOUT', boAction: 'retry_later', retryAfterSeconds: 7 }, { result: 'retry-later', retryAfter: 7 }],
  [{ code: 'NO_ENTITLEMENT', httpStatus: 403, boAction: 'retry_later' }, { result: 'retry-later' }],
  [{ code: 'NETWORK_ERROR' }, { result: 'network' }],
  [{ code: 'MEMBER_REFRESH_TIMEOUT_build' }, { result: 'timeout' }],
  [{ code: 'MEMBER_ENTITLEMENT_UNAVAILABLE', httpStatus: 503 }, { result: 'unavailable' }],
  [{ code: 'MEMBER_SERVICE_PROFILE_NOT_FOUND', httpStatus: 403 }, { result: 'not-found' }],
  [{ code: 'NO_ENTITLEMENT', httpStatus: 403 }, { result: 'no-entitlement' }],
  [{ code: 'APP_VERSION_TOO_OLD', httpStatus: 403 }, { result: 'forbidden' }],
  [{ code: 'APP_VERSION_TOO_OLD', httpStatus: 400 }, { result: 'other' }],
  [{ httpStatus: 403 }, { result: 'throttled', until: 1_801_000 }],
  [{ code: 'HTTP_403' }, { result: 'throttled', until: 1_801_000 }],
  [{ code: 'HTTP_502' }, { result: '5xx' }],
  [{ httpStatus: 500 }, { result: '5xx' }],
])('to the detector, the refresh %j means %j', (facts, meaning) => {
  expect(toMemberRtOutcome(outcome(facts), NODE, 1_000)).toEqual(meaning);
});

describe('a connected member', () => {
  let screen: ConnectedDashboard;
  // Runs on through all cases and is not reset, so that no two denials carry the same connection
  // number.
  let lastConnection = 0;

  const state = () => screen.store.get();
  const tickets = () => screen.service.state.tickets;
  const ticketsAsked = () => screen.ticketRequests();
  const refuse = (fault: Fault) => screen.service.faults.set(TICKET_ROUTE, fault);
  // Picks the reports of one action, such as `shown` or `cleared`, from the markers of the notice;
  // their number tells whether something was reported once or repeatedly.
  const notices = (action: string) => fired('vpn575-member-line-unavailable').filter((one) => one['action'] === action);
  const told = (stage: string) => loggedFrom(`[vpn579-rt-${stage}]`);
  // Until it is given an implementation, the spy calls the real refresh. `mockImplementationOnce`
  // therefore replaces just the first try and lets later ones reach the service.
  const stubRefresh = () => jest.spyOn(screen.actions.ticket, 'performMemberTicketRefresh');

  /** The engine tells of so many connections that were turned away; two are enough for the detector. */
  function deny(connections = 2): void {
    for (let count = 0; count < connections; count++) screen.engine.log(screen.engine.lines.denied(++lastConnection));
  }

  beforeEach(async () => {
    // Tickets that last two hours outlive the longest case, which runs for little more than half
    // an hour, so the end of a ticket's life does not add requests to the counts.
    screen = await connectDashboard(({ state }) => void (state.tickets.terms.lifeMs = 120 * MINUTE));
    // One second past the grace, so that a denial counts from the first line of a case.
    await screen.passUntil(GRACE_MS + 1_000);
  });
  afterEach(async () => {
    await screen.leave();
    jest.restoreAllMocks();
  });

  describe('whom the node turns away', () => {
    test('is told so, and gets a new ticket that ends it', async () => {
      const hints: string[] = [];
      // Collects each change of the two flags as a pair, which proves their order and not just
      // their end: waiting, then waiting while refreshing, then neither.
      screen.store.watch(
        ({ rtAwaiting, rtRefreshing }) => `${rtAwaiting} ${rtRefreshing}`,
        (hint) => hints.push(hint),
      );
      screen.store.set({ networkType: 'cellular' });
      tickets().withdraw();
      await pass(5_000);
      // After 5 s the notice is already up although no ticket has been asked for: the notice
      // follows the denial itself, while the fetch waits for its own moment within 10 s.
      expect([state().lineUnavailable, ticketsAsked()]).toEqual([true, 0]);

      await pass(5_000 + FETCH_MS);
      expect([state().lineUnavailable, ticketsAsked(), screen.engine.way()?.carries]).toEqual([false, 1, true]);
      expect(hints).toEqual(['true false', 'true true', 'false false']);
      expect(notices('cleared')).toMatchObject([{ clear_reason: 'ticket_refreshed', quiet_ms: -1, evidence_tag: '' }]);
      expect(told('ok')).toEqual([expect.stringMatching(/cause=a result=new host=builtin .* node=101 net=cellular/)]);
      expect(screen.toasts).toEqual([]);
    });

    test('for 60 s keeps the notice until the line has been quiet for two minutes and a leg has answered', async () => {
      // The service hands out the same ticket again, so a fetch cannot end the denials. The notice
      // can then go only by recovery.
      tickets().terms.sameTicket = true;
      tickets().denyingNodes.add(NODE);
      await pass(60_000);
      tickets().denyingNodes.clear();
      // 110 s of quiet are still short of the two minutes; the 25 s that follow bring it to 135 s,
      // and the notice goes.
      await pass(110_000);
      expect(notices('shown')).toEqual([{ action: 'shown', winner_node: NODE, denied_lines: 1, source: 'connection' }]);
      expect(state().lineUnavailable).toBe(true);

      await pass(25_000);
      expect(state()).toMatchObject({ lineUnavailable: false, isVpnConnected: true });
      const evidence = { evidence_tag: expect.stringMatching(/./) };
      expect(notices('cleared')).toMatchObject([{ clear_reason: 'recovered', ...evidence }]);
      // One request and one opening in all: the same ticket gave no reason to open the tunnel
      // again.
      expect([ticketsAsked(), screen.engine.state().opens]).toEqual([1, 1]);
    });

    test('keeps it through silence alone, which is reported once', async () => {
      await pass(150_000);
      // A single denial lights the notice but is too little for the detector, so no fetch
      // interferes. The 160 s after it pass the mark of 120 s by 40 s, which leaves room to see
      // that the report is not repeated.
      deny(1);
      await pass(160_000);
      expect(state().lineUnavailable).toBe(true);
      expect(notices('recovery_blocked')).toMatchObject([{ reason: 'no_evidence', quiet_ms: 120_000 }]);
    });

    test('loses the notice with a tunnel that the system ends', async () => {
      deny(1);
      screen.engine.stopTunnel('revoked');
      await pass(5_000);
      expect([state().lineUnavailable, notices('cleared')]).toMatchObject([false, [{ clear_reason: 'disconnected' }]]);
    });

    test.each([
      ['a new ticket', false, 3],
      ['the same one', true, 2],
    ])('and who got the same ticket twice: after a rebuild with %s', async (_, sameTicket, fetches) => {
      // Two rounds with the same ticket use up the detector's tries. Whether it fetches a third
      // time depends on what the refresh below brings: a later ticket starts it afresh, the same
      // one does not.
      tickets().terms.sameTicket = true;
      for (let round = 0; round < 2; round++) {
        deny();
        await pass(FETCH_MS + MINUTE);
      }
      tickets().terms.sameTicket = sameTicket;
      await Promise.all([screen.actions.ticket.performMemberTicketRefresh('invalid'), pass(MINUTE)]);
      deny();
      await pass(FETCH_MS);
      // The refresh that the case itself asked for is taken off. With a new ticket there are 4
      // requests, so 3 are the detector's; with the same one there are 3, so 2 are.
      expect(ticketsAsked() - 1).toBe(fetches);
    });

    test('five times in a row has the node cooled and the preferred route dropped', () => {
      const clearRoute = jest.spyOn(routes, 'clearApiRouteForMemberDenied');
      // No time passes here, so the fetch that two denials call for has not begun and has not
      // dropped the route either. The call seen after the fifth denial comes from the cooldown
      // alone.
      deny(4);
      expect([getCooledMemberNodeIds(), clearRoute.mock.calls]).toEqual([[], []]);
      deny(1);
      expect([getCooledMemberNodeIds(), clearRoute.mock.lastCall]).toEqual([[NODE], ['member_cooldown']]);
    });

    // Both ways lead to a stop after two requests, but the toast differs: two tickets in vain give
    // the general text, while a refusal that explains itself gives its own.
    test.each<[string, Fault | null, unknown[]]>([
      ['two new tickets do not help', null, [GIVEN_UP]],
      [
        'the service refuses two',
        { refuse: 'MEMBER_SERVICE_PROFILE_NOT_FOUND' },
        [expect.stringMatching(/^暂无可用节点，请购买套餐/)],
      ],
      ['the app has become too old', { refuse: 'APP_VERSION_TOO_OLD' }, [APP_VERSION_TOO_OLD_TOAST]],
    ])('is disconnected when %s', async (_, fault, toasts) => {
      if (fault) refuse(fault);
      tickets().denyingNodes.add(NODE);
      await pass(200_000);
      screen.expectDown();
      expect([ticketsAsked(), screen.toasts, state().lineUnavailable]).toEqual([2, toasts, false]);
    });

    test('is looked after again when a stop could not close the tunnel', async () => {
      // Both the normal and the forced close fail, so the tunnel survives the member's stop. The
      // detector was told of the stop and must be told that it is connected again, or the later
      // denial would go unanswered.
      screen.engine.play('boxClose', { fails: 'busy' });
      screen.engine.play('boxForceKill', { fails: 'busy' });
      void screen.actions.close.handleUserDisconnect();
      await pass(60_000);
      screen.engine.reset();
      expect([state().isVpnConnected, screen.toasts.at(-1)]).toEqual([true, '停止失敗，重試中']);

      tickets().withdraw();
      await pass(GRACE_MS + 10_000 + FETCH_MS);
      expect([ticketsAsked(), screen.engine.way()?.carries, notices('shown').length]).toEqual([1, true, 1]);
    });

    test('is looked after while no screen draws it', async () => {
      // The dashboard outlives its screens, so closing this one must not stop the detector or the
      // notice.
      screen.closeScreen();
      await pass(GRACE_MS);
      tickets().withdraw();
      await pass(10_000 + FETCH_MS);
      expect([ticketsAsked(), screen.engine.way()?.carries, notices('shown').length]).toEqual([1, true, 1]);
    });

    test('in a pocket gets the ticket as soon as the node turns him away once more', async () => {
      changeAppState('background');
      tickets().withdraw();
      // The 5 s on top of the usual wait leave room for a further denial, which is what sets off
      // the fetch in the background.
      await pass(10_000 + FETCH_MS + 5_000);
      expect([ticketsAsked(), screen.engine.way()?.carries]).toEqual([1, true]);
    });
  });

  describe('sees no notice', () => {
    test('while a ticket is young', async () => {
      await Promise.all([screen.actions.ticket.performMemberTicketRefresh('invalid'), pass(1_000)]);
      deny(3);
      await pass(FETCH_MS);
      // The one request is the refresh made by the case itself. Three denials would otherwise be
      // enough for a notice and a fetch, but one second after a new ticket they fall within the
      // grace and leave a single `grace_skipped`.
      expect([state().lineUnavailable, ticketsAsked()]).toEqual([false, 1]);
      expect(notices('grace_skipped')).toMatchObject([{ node_id: NODE }]);
    });

    test('for a service that cannot tell, or for the tests of legs, which are reported once a minute', async () => {
      const { log, lines } = screen.engine;
      log(lines.authorizationUnavailable(1));
      // These lines come from tests of legs in another group, which say nothing about the line in
      // use. Five suppressed lines are logged in all, yet they make two reports and no notice.
      for (const tag of ['one', 'two', 'three']) log(lines.probeDenied(tag, 'other-group'));
      await pass(60_000);
      log(lines.probeDenied('one', 'other-group'));
      expect(notices('shown')).toEqual([]);
      expect(notices('suppressed')).toMatchObject([{ suppressed_lines: 1 }, { suppressed_lines: 3 }]);
    });

    test('during a switch, which takes the old one away and starts the count of tickets anew', async () => {
      // Two rounds with a new ticket each bring the count to where another denial would end in
      // giving up. The switch has to wipe that count.
      deny();
      await pass(FETCH_MS + 60_000);
      deny();
      await pass(FETCH_MS + 60_000);
      deny(1);
      // The delay of 3 s keeps the switch under way while the next denial arrives after 1 s; that
      // denial must not bring the notice back.
      refuse({ delayMs: 3_000, times: 1 });
      screen.actions.switch.handleKeloSelectNode(103);
      await pass(1_000);
      deny(1);
      expect([state().lineUnavailable, notices('cleared').at(-1)?.['clear_reason']]).toEqual([false, 'switch_started']);

      await pass(5_000 + GRACE_MS);
      deny();
      await pass(FETCH_MS);
      // A third `ok` and a tunnel that still stands prove the new count; without it, this denial
      // would have disconnected the member.
      expect([state().isVpnConnected, told('ok').length]).toEqual([true, 3]);
    });
  });

  describe('whose new ticket', () => {
    test('is for another node has the public address asked for again', async () => {
      const refetch = jest.fn();
      screen.hear({ publicIp: { ...screen.inputs.get().publicIp, refetch } });
      // With the first node gone from the list the service can only offer the next, 102. The
      // member then leaves by another address, so the one on display has to be asked for again.
      screen.service.state.nodes.list.shift();
      deny();
      await pass(FETCH_MS + 5_000);
      expect([state().memberConnectedNodeId, refetch.mock.calls.length]).toEqual([102, 1]);
      expect(loggedFrom('[vpn579-rt-ip-refetch] reason=switched node=102')).toHaveLength(1);
    });

    test('does not reach the engine keeps the tunnel, and that try does not count', async () => {
      screen.engine.playNext('setProfile', { fails: 'config_empty' });
      deny();
      await pass(FETCH_MS);
      expect([state().isVpnConnected, told('ok').length]).toEqual([true, 1]);
      // The fetch went well and is logged as `ok`, but `cycles=0` shows that a ticket which never
      // came into use is not held against the node.
      expect(told('apply-failed')).toEqual([expect.stringContaining('id=1 why=MEMBER_TICKET_REFRESH_FAILED cycles=0')]);
    });

    test('cannot be had for ten minutes is shown the line as unavailable, for ten more', async () => {
      // No leg answers, so only the detector can take the notice away; and only it hears of this denial.
      const legs = screen.engine.state().running?.legs ?? [];
      screen.engine.testLegs(Object.fromEntries(legs.map(({ tag }) => [tag, 'i/o timeout'])));
      vedo().setMemberAuthzDeniedHandler(null);
      refuse({ status: 502 });
      deny();
      await pass(FETCH_MS + 23_000);
      // After 34 s there was more than one request and still no notice: failed fetches alone must
      // last ten minutes before the line is called unavailable.
      expect([ticketsAsked() > 1, state().lineUnavailable]).toEqual([true, false]);

      await pass(12 * MINUTE);
      // `denied_lines: 0` shows that the notice was lit by the detector and not by a denial. It
      // falls within the 12 minutes waited, and its release ten minutes later within the 10 that
      // follow.
      expect(notices('shown')).toMatchObject([{ source: 'rt_fetch-failed', denied_lines: 0 }]);
      await pass(10 * MINUTE);
      expect(notices('cleared')).toMatchObject([{ clear_reason: 'rt_auto_release', shown_ms: 10 * MINUTE }]);
    });

    test.each<[Fault, string]>([
      [{ refuse: 'CONCURRENT_CONNECTION_LIMIT' }, '同时在线的设备已达上限，请先断开其他设备后再连接'],
      [{ refuse: 'DEVICE_LIMIT_EXCEEDED', status: 403 }, '已登录的设备数已达套餐上限，请到「账号与装置」移除不用的设备'],
      [{ refuse: 'PAYMENT_DISABLED' }, '节点拒绝了这次连接的授权，请稍后再试或换一个服务器'],
    ])('is refused by %j is told once in a session', async (fault, toast) => {
      const refusals = () => loggedFrom('[VPN635] ').filter((line) => line.includes(' toast='));
      const allow = refuse(fault);
      tickets().withdraw();
      // The first refusal comes within seconds and the next try about 30 minutes later. So 25
      // minutes show one refusal and 31 minutes show two, while the toast appears just once.
      await pass(25 * MINUTE);
      expect([refusals().length, screen.toasts]).toEqual([1, [toast]]);
      await pass(6 * MINUTE);
      expect([refusals().length, screen.toasts]).toEqual([2, [toast]]);

      // A stop and a new start make a new session, in which the same refusal may be told again.
      // The fault is lifted in between, because the start needs a ticket too.
      await Promise.all([screen.actions.close.handleUserDisconnect(), pass(1_000)]);
      allow();
      await Promise.all([screen.actions.connect.handleStart(), pass(5_000)]);
      refuse(fault);
      await pass(GRACE_MS);
      deny();
      await pass(FETCH_MS + 3_000);
      expect(screen.toasts).toEqual([toast, toast]);
    });

    // An error is followed by a longer pause than a busy run that has ended meanwhile: 23 s
    // against 5 s. The stubbed try sends nothing, so the one request counted is the second try.
    test.each<[string, () => Promise<MemberTicketRefreshOutcome>, number]>([
      ['is lost to an error', () => Promise.reject(new Error('broken')), 23_000],
      ['waited for a run that is over by now', async () => outcome({ code: 'busy' }), 5_000],
    ])('%s still has it fetched', async (_, refresh, waitMs) => {
      stubRefresh().mockImplementationOnce(refresh);
      deny();
      await pass(FETCH_MS + waitMs + FETCH_MS);
      expect([ticketsAsked(), state().rtAwaiting]).toEqual([1, false]);
      expect(told('suppressed')).toEqual([]);
    });

    test('waits for a rebuild leaves nothing running after a stop', async () => {
      deny();
      // The switch hangs on a stalled request and keeps the dashboard busy, so the fetch is put
      // off and its timer stays. The stop has to clear that timer, or the detector would act on a
      // tunnel that is gone.
      refuse({ transport: 'stall' });
      screen.actions.switch.handleKeloSelectNode(103);
      await pass(FETCH_MS);
      expect(told('suppressed')).toEqual([expect.stringContaining('reason=busy')]);
      const detectorTimers = () => screen.timers.left().filter((timer) => timer.includes('rt-detector'));
      expect(detectorTimers()).not.toEqual([]);
      void screen.actions.close.handleUserDisconnect();
      await pass(FETCH_MS + 1_000);
      expect(detectorTimers()).toEqual([]);
    });

    // The two factors turn the number of refreshes into route counts: with `preferred: 1` every
    // refresh seems to have gone by the preferred route, with `dynamic: 1` also by the second
    // choice. A repeat needs the first without the second, and a failure of the transport rather
    // than an answer of the service.
    test.each<[string, string, { preferred: number; dynamic: number }, number]>([
      ['the preferred route is asked for again on the built-in one', 'TIMEOUT', { preferred: 1, dynamic: 0 }, 2],
      ['a route that was already the second choice is not', 'TIMEOUT', { preferred: 1, dynamic: 1 }, 1],
      ['the built-in route is not', 'TIMEOUT', { preferred: 0, dynamic: 0 }, 1],
      ['the word of the service is not', 'NO_ENTITLEMENT', { preferred: 1, dynamic: 0 }, 1],
    ])('fails by %s', async (_, code, { preferred, dynamic }, tries) => {
      const refresh = stubRefresh().mockResolvedValue(outcome({ code }));
      const sent = () => refresh.mock.calls.length;
      jest.spyOn(routes, 'getMemberTicketPreferredSentCount').mockImplementation(() => sent() * preferred);
      jest.spyOn(routes, 'getMemberTicketDynamicTriedCount').mockImplementation(() => sent() * dynamic);
      const clearRoute = jest.spyOn(routes, 'clearApiRouteForMemberDenied');
      deny();
      // The fetch starts at a random moment, so time moves in steps of a second until it has. The
      // repeat follows at once and passes the throttle, which would otherwise hold it back.
      while (sent() === 0) await pass(1_000);
      expect(refresh.mock.calls.map(([, options]) => options?.bypassThrottle)).toEqual([false, true].slice(0, tries));
      expect(clearRoute.mock.calls.flat()).toEqual(['member_denied', 'member_fetch_failed'].slice(0, tries));
    });

    test('fails by the preferred route after a stop is not asked for again', async () => {
      // The member stops while the refresh is under way. Its TIMEOUT by the preferred route would
      // normally call for a repeat, but the tunnel it was meant for is gone.
      const refresh = stubRefresh().mockImplementation(async () => {
        await screen.actions.close.handleUserDisconnect();
        return outcome({ code: 'TIMEOUT' });
      });
      jest.spyOn(routes, 'getMemberTicketPreferredSentCount').mockImplementation(() => refresh.mock.calls.length);
      deny();
      await pass(MINUTE);
      expect(refresh).toHaveBeenCalledTimes(1);
    });

    test('was just fetched for a mere clue does not wait for the throttle', async () => {
      tickets().terms.sameTicket = true;
      // A failed test of the leg in use is a mere clue: it is worth a fetch but no notice. Real
      // denials right afterwards must get their own fetch at once, even though the last one was
      // moments ago.
      screen.engine.log(screen.engine.lines.probeDenied(screen.engine.way()?.leg ?? ''));
      await pass(FETCH_MS);
      expect([ticketsAsked(), state().lineUnavailable]).toEqual([1, false]);
      deny();
      await pass(FETCH_MS);
      expect(ticketsAsked()).toBe(2);
    });
  });

  test.each([
    [false, [GIVEN_UP]],
    [true, []],
  ])('whom the app could not disconnect is tried once more after a minute (still busy: %s)', async (isBusy, toasts) => {
    // A running connect keeps the first attempt from disconnecting. At 59 s the tunnel still
    // stands, and by 61 s the second attempt has been made. If that one was blocked too, freeing
    // the dashboard for two more minutes changes nothing, which shows that there is no third.
    screen.store.set({ running: 'connect' });
    await createGiveUp(screen).giveUpMemberRt('line-unavailable');
    screen.store.set({ running: isBusy ? 'connect' : null });
    await pass(59_000);
    expect(state().isVpnConnected).toBe(true);
    await pass(2_000);
    screen.store.set({ running: null });
    await pass(120_000);
    expect([state().isVpnConnected, screen.toasts]).toEqual([isBusy, toasts]);
  });
});
