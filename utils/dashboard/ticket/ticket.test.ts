import {
  connectDashboard,
  FIRST_NODE,
  logged,
  MINUTE,
  moveTo,
  type ConnectedDashboard,
} from '@/tests/fixtures/connected-dashboard';
import { openNextDashboard, pass } from '@/tests/fixtures/dashboard';
import { fired } from '@/tests/fixtures/fired-markers';
import { boxModule } from '@/platform/native-modules';
import { changeAppState } from '@/tests/platform/app-state';
import { keyValue } from '@/tests/platform/key-value';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { sleep } from '@/utils/common/clock';
import { CONCURRENT_LIMIT_TOAST } from '@/utils/member-api';
import { requestMemberReticket } from '@/utils/member-connection/reticket';
import { setPreferredRoutingMode } from '@/utils/routing/mode';
import { resetExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { vedo } from '@/utils/tunnel/engine';
import { closeVpnForSessionEnd } from '@/utils/session-end';
import { createDashboard } from '..';
import type { RefreshTrigger } from './outcome';

const DAY = 24 * 60 * MINUTE;
/**
 * Without `times` the refusal holds until it is lifted, so a test that wants a single failure
 * spreads `times: 1` onto it. A refresh that meets it answers with the same string as its code.
 */
const REFUSED = { refuse: 'VALIDATION_FAILED' };

/**
 * Assigned anew by each connect, so tables and helpers must read it inside a function; when the
 * tables are built it is still undefined.
 */
let screen: ConnectedDashboard;

// Also runs after tests that have closed the screen themselves, so leaving has to work on a closed
// one.
afterEach(() => screen.leave());

async function connectFor(lifeMs: number): Promise<void> {
  // The life is set before the connect is made, so the very first ticket already has it.
  screen = await connectDashboard(({ state }) => void (state.tickets.terms.lifeMs = lifeMs));
}

/** The outcome's code, once so much time has passed. */
async function refresh(trigger: RefreshTrigger, { bypassThrottle = false, withinMs = 2_000 } = {}): Promise<string> {
  // Not awaited here: only `pass` moves the fake clock, and an await before it would hang. For the
  // same reason `withinMs` must cover the whole refresh, as with the 65 s for a stage that never
  // settles.
  const outcome = screen.actions.ticket.performMemberTicketRefresh(trigger, { bypassThrottle });
  await pass(withinMs);
  return (await outcome).code;
}

/** Expects the next request for a ticket within a second of that time after the connect. */
async function expectRequestAt(ms: number): Promise<void> {
  // Counted relative to what came before, so calls can follow one another in a test. For 180,000
  // ms there must be no request up to 179,000 and exactly one by 181,000; two would fail as well.
  const before = screen.ticketRequests();
  await screen.passUntil(ms - 1_000);
  expect(screen.ticketRequests()).toBe(before);
  await pass(2_000);
  expect(screen.ticketRequests()).toBe(before + 1);
}

describe('the renewal', () => {
  test('leaves no moment with an expired ticket in eight hours, most of them asleep', async () => {
    screen = await connectDashboard();
    // Longer than the moment for which a wake lets timers run.
    screen.service.faults.set(TICKET_ROUTE, { refuse: 'MEMBER_NATIVE_POLICY_STALE', times: 3 });
    // 137 + 40 + 294 minutes asleep and three times 3 awake make 480, which is the eight hours.
    for (const asleepMinutes of [137, 40, 294]) {
      changeAppState('background');
      await pass(asleepMinutes * MINUTE);
      changeAppState('active');
      await pass(3 * MINUTE);
    }
    // 17 reopens in 480 minutes are one about every 28. The three refusals at the beginning must
    // show neither as expired time nor as a toast.
    expect([screen.engine.expiredTicketMs(), screen.reopens(), screen.toasts]).toEqual([0, 17, []]);
    screen.expectUpOn(FIRST_NODE);
  });

  // The margin is 120 s, cut to half the life when that is less. 300 s: half is 150, so 300 - 120
  // = 180. 180 s: half is 90, so 180 - 90 = 90. 50 s: half is 25, which would be due at 25, but
  // `armAt` never plans sooner than 30 s from now.
  test.each([
    ['by the margin before the end', 300_000, 180_000],
    ['at half the life of a short ticket', 180_000, 90_000],
    ['no sooner than 30 s after the last', 50_000, 30_000],
  ])('comes %s', async (_, lifeMs, dueMs) => {
    await connectFor(lifeMs);
    await expectRequestAt(dueMs);
  });

  test('comes as soon as the network is back after a night without one', async () => {
    screen = await connectDashboard();
    const { engine, service, closeScreen } = screen;
    closeScreen();
    changeAppState('background');
    moveTo('none');
    // `set` hands back the function that lifts the fault; here it covers every route, not just the
    // one for tickets.
    const passOn = service.faults.set('/*', { transport: 'refused' });
    await pass(120 * MINUTE);
    passOn();
    // Taken before the network returns, so the time lost in the night is left out and just the
    // delay after the return is measured.
    const missedMs = engine.expiredTicketMs();
    moveTo('wifi');
    await pass(15 * MINUTE);
    expect(engine.expiredTicketMs() - missedMs).toBeLessThan(5_000);
    screen.expectUpOn(FIRST_NODE);
  });

  test.each(['active', 'background'] as const)(
    'is tried again soon after the first call over a returned network has failed, with the app %s',
    async (state) => {
      screen = await connectDashboard();
      changeAppState(state);
      moveTo('none');
      const passOn = screen.service.faults.set('/*', { transport: 'refused' });
      await pass(40 * MINUTE);
      // The network is back a second before the service answers, so the first call is bound to
      // fail and a later one has to bring the tunnel back within the 12 s below.
      moveTo('wifi');
      await pass(1_000);
      passOn();
      expect(screen.engine.way()?.carries).toBe(false);
      await pass(12_000);
      expect(screen.engine.way()?.carries).toBe(true);
    },
  );

  test('is tried ever less often while the service is down, and at once when the member returns to the app', async () => {
    screen = await connectDashboard();
    changeAppState('background');
    await pass(20 * MINUTE);
    const mend = screen.service.faults.set('/*', { transport: 'refused' });
    await pass(180 * MINUTE);
    // Fewer than 50 tries in 180 minutes means more than 3.6 minutes between them on average, so a
    // fixed retry of one minute would fail here.
    expect(logged('member_ticket_invalid_reticket').length).toBeLessThan(50);
    changeAppState('active');
    await pass(1_000);
    mend();
    await pass(12_000);
    screen.expectUpOn(FIRST_NODE);
    expect(screen.engine.way()?.carries).toBe(true);
  });

  test('comes at the return to the app when the phone slept through its wake', async () => {
    await connectFor(5 * MINUTE);
    changeAppState('background');
    // Moves the clock without running a timer or the wake, as when the phone slept through both.
    // The renewal of a 5 minute ticket is due at 3 minutes, so it is due when the app returns.
    jest.setSystemTime(Date.now() + 3 * MINUTE);
    changeAppState('active');
    await pass(2_000);
    expect(screen.reopens()).toBe(1);
  });

  // The retry comes after 60 s, or earlier if it would otherwise fall within 30 s of the end. 300
  // s ticket: at 180 there are 300 - 180 - 30 = 90 to spare, so 180 + 60 = 240. 100 s ticket: at
  // 50 there are 20 to spare, so 50 + 20 = 70.
  test.each([
    [300_000, 180_000, 240_000],
    [100_000, 50_000, 70_000],
  ])('of a ticket of %i ms that fails at %i is tried once more at %i', async (lifeMs, dueMs, retryMs) => {
    await connectFor(lifeMs);
    screen.service.faults.set(TICKET_ROUTE, REFUSED);
    await expectRequestAt(dueMs);
    await expectRequestAt(retryMs);
    await screen.passUntil(lifeMs - 1_000);
    // Two requests and no third: a retry that fails plans no other. The old ticket still holds, so
    // the tunnel stays up and the member hears nothing.
    expect([screen.ticketRequests(), screen.reopens(), screen.toasts]).toEqual([2, 0, []]);
    screen.expectUpOn(FIRST_NODE);
  });

  test('that fails while the phone sleeps is made up for when the engine finds the ticket expired', async () => {
    await connectFor(5 * MINUTE);
    // Just the renewal at 3 minutes is refused. Six minutes is one past the end of the ticket, and
    // by then the tunnel must carry again with less than 10 s lost.
    screen.service.faults.set(TICKET_ROUTE, { ...REFUSED, times: 1 });
    changeAppState('background');
    await screen.passUntil(6 * MINUTE);
    expect(screen.engine.way()?.carries).toBe(true);
    expect(screen.engine.expiredTicketMs()).toBeLessThan(10_000);
  });

  test('finds the node of a tunnel that the system has started, also after a connect that failed', async () => {
    screen = await connectDashboard();
    screen.engine.stopTunnel('revoked');
    await pass(5_000);
    screen.engine.playNext('boxOpen', { fails: 'vpn_service_start_failed' });
    void screen.actions.connect.handleStart();
    await pass(5_000);
    // Opens the tunnel past the dashboard, as the system would, so the screen has to find out by
    // itself which node it runs on.
    void boxModule()?.boxOpen?.();
    await pass(1_000);
    changeAppState('active');
    await pass(5_000);
    // Looked up by the name the engine reports instead of assuming the first node. With no match
    // `nodeId` is undefined and the comparison below fails, where destructuring nothing would
    // throw.
    const { nodeId } = screen.service.state.nodes.list.find(({ displayName }) => displayName === screen.engine.state().running?.nodeName) ?? {};
    expect([screen.store.get().memberConnectedNodeId, await refresh('invalid')]).toEqual([nodeId, 'ok']);
  });

  test('does without the node that nobody knows when the system starts the tunnel of an app that ended after a disconnect', async () => {
    await connectFor(5 * MINUTE);
    await Promise.all([screen.actions.close.handleUserDisconnect(), pass(MINUTE)]);
    screen.close();
    void boxModule()?.boxOpen?.();
    await pass(1_000);
    // A second dashboard takes the place of the closed one. It is not in `screen`, so the test has
    // to close it itself.
    const next = openNextDashboard(screen);
    await pass(6 * MINUTE);
    expect(next.store.get()).toMatchObject({ isVpnConnected: true, memberConnectedNodeId: FIRST_NODE });
    expect(screen.engine.expiredTicketMs()).toBeLessThan(10_000);
    next.close();
  });

  test('that brings the same ticket is no failure, and waits until that has ended', async () => {
    await connectFor(5 * MINUTE);
    screen.service.state.tickets.terms.sameTicket = true;
    await expectRequestAt(3 * MINUTE);
    const wakeAfterMs = (screen.engine.renewWakeAt() ?? 0) - screen.connectedAt;
    // The deferral adds the default margin and 15 s to the end, and the plan takes that margin off
    // again: 300 + 15 = 315, whatever the margin is.
    expect(Math.round(wakeAfterMs / 1_000)).toBe(315);
    changeAppState('background');
    changeAppState('active');
    await screen.passUntil(5 * MINUTE - 1_000);
    // No attempt is counted, since the same ticket is no failure; otherwise a service that keeps
    // handing it out would use up the tries.
    expect([screen.ticketRequests(), screen.reopens(), screen.actions.ticket.refreshAttempts()]).toEqual([1, 0, 0]);
    await screen.passUntil(5 * MINUTE + 20_000);
    expect([screen.ticketRequests(), screen.engine.way()?.carries]).toEqual([2, true]);
  });

  // One margin lies below the default and one above it. Once the renewal is put off the service's
  // own margin no longer counts, so both must end at 1200 + 15 = 1215 s.
  test.each([60, 600])('with a margin of %i s that was put off comes 15 s after the end, and no return moves it', async (margin) => {
    screen = await connectDashboard(({ state: { tickets } }) => {
      Object.assign(tickets.terms, { lifeMs: 20 * MINUTE, sameTicket: true });
      tickets.config.refreshBeforeExpirySeconds = margin;
    });
    await expectRequestAt(20 * MINUTE - margin * 1_000);
    // With the 60 s margin still in force these returns would all find the renewal overdue and ask
    // again before the end.
    for (const secondsLeft of [50, 30, 10]) {
      await screen.passUntil(20 * MINUTE - secondsLeft * 1_000);
      changeAppState('background');
      changeAppState('active');
    }
    const dueAt = screen.engine.renewWakeAt() ?? 0;
    expect([screen.ticketRequests(), Math.round((dueAt - screen.connectedAt) / 1_000)]).toEqual([1, 20 * 60 + 15]);
    await screen.passUntil(20 * MINUTE + 20_000);
    expect([screen.ticketRequests(), screen.engine.way()?.carries]).toEqual([2, true]);
  });

  test.each([
    ['a stop', () => void screen.actions.close.handleStop()],
    ['the sign-in', () => screen.close()],
  ])('ends with %s', async (_, end) => {
    // A 2 minute ticket is due at half its life, 60 s, so the 3 minutes waited below run past both
    // the renewal and the end.
    await connectFor(2 * MINUTE);
    end();
    await pass(1_000);
    expect(screen.engine.renewWakeAt()).toBeNull();
    await pass(3 * MINUTE);
    // The empty log shows that the timer itself is gone, not merely that it fired and the refresh
    // was then skipped.
    expect([screen.ticketRequests(), logged('member_ticket_refresh_skipped')]).toEqual([0, []]);
  });
});

describe('a refresh', () => {
  // The renewal of a 30 minute ticket comes at 28 minutes, so shorter tests see just the refreshes
  // they ask for.
  beforeEach(() => connectFor(30 * MINUTE));

  test("keeps the tunnel's routing mode, and follows the service to another node when its own has gone", async () => {
    const { hear, inputs, service, store } = screen;
    const [forget, refetch] = [jest.fn(), jest.fn()];
    hear({ publicIp: { ...inputs.get().publicIp, forget, refetch } });
    setPreferredRoutingMode('smart');
    store.set({ preferredRoutingMode: 'smart' });
    // Takes node 101 off the service's list, which leaves 102 as the first.
    service.state.nodes.list.shift();
    expect(await refresh('invalid')).toBe('ok');
    screen.expectUpOn(102);
    // The old public address is dropped at once but asked for again only later; the 5 s below
    // cover that wait.
    expect([forget.mock.calls.length, refetch.mock.calls.length]).toEqual([1, 0]);
    await pass(5_000);
    expect(refetch).toHaveBeenCalledTimes(1);
    // The preference was changed to smart after the connect, yet the running tunnel stays on
    // global: a refresh must not apply a new mode unasked.
    expect(store.get()).toMatchObject({ effectiveRoutingMode: 'global', memberNodes: { length: 13 } });
    expect(fired('vpn579-node-switched')).toMatchObject([{ from_node_id: 101, to_node_id: 102, ui_synced: true }]);
  });

  test('runs alone, once a minute on one connection, and not while the service wants a pause', async () => {
    // Both start in the same tick. The second is turned away without waiting, so it needs no time
    // to pass.
    expect(await Promise.all([refresh('invalid'), refresh('renewal', { withinMs: 0 })])).toEqual(['ok', 'in_flight']);
    expect(await refresh('invalid')).toBe('throttled');
    // The throttle belongs to one connection, so after a stop and a start the next refresh goes
    // through within the same minute.
    await Promise.all([screen.actions.close.handleStop(), pass(1_000)]);
    await Promise.all([screen.actions.connect.handleStart(), pass(1_000)]);
    expect(await refresh('invalid')).toBe('ok');
    await pass(MINUTE);
    const data = { reason: 'rate_limited', retryAfterSeconds: 30 };
    screen.service.faults.set(TICKET_ROUTE, { refuse: 'BACKEND_TEMPORARY_FAILURE', data, times: 1 });
    await refresh('invalid');
    // The fault was good for one call, so this code comes from the remembered pause and not from
    // the service. `bypassThrottle` lifts the one minute throttle, not the pause.
    expect(await refresh('invalid', { bypassThrottle: true })).toBe('rate_limited');
  });

  test('for a dead egress waits for no other, and tells the engine whether it went through', async () => {
    const setHandler = jest.spyOn(vedo(), 'setMemberGeFallthroughHandler');
    // The spy was set after the connect, so a refresh is needed to have the handler registered
    // again and caught. It also starts the throttle, which the first call below must get past.
    await refresh('invalid');
    const fallThrough = setHandler.mock.lastCall?.[0];
    expect(await Promise.all([fallThrough?.(), fallThrough?.(), pass(2_000)])).toEqual([true, false, undefined]);
  });

  test('for a denial leaves the tunnel alone when the service has only the same ticket', async () => {
    screen.service.state.tickets.terms.sameTicket = true;
    expect([await refresh('entitlement_denied'), screen.reopens()]).toEqual(['same_ticket', 0]);
  });

  test('stops after five failures, except for a denial, and tries again by itself ten minutes later', async () => {
    // One minute before the renewal at 28, so the renewal and all that follows it meet the
    // refusal.
    await screen.passUntil(27 * MINUTE);
    const mend = screen.service.faults.set(TICKET_ROUTE, REFUSED);
    // The renewal, its retry, and three times the expired ticket.
    await screen.passUntil(36 * MINUTE);
    expect(screen.ticketRequests()).toBe(5);
    // `bypassThrottle` does not lift the limit of five. The denial below does reach the service,
    // as its code shows, but its failure is not added to the count.
    expect(await refresh('entitlement_changed', { bypassThrottle: true })).toBe('max_attempts');
    const [{ fireAt } = {}] = logged('member_ticket_giveup_rearmed');
    expect(screen.engine.renewWakeAt()).toBe(fireAt);
    expect(await refresh('entitlement_denied')).toBe('VALIDATION_FAILED');
    expect(screen.actions.ticket.refreshAttempts()).toBe(5);

    mend();
    await pass(9 * MINUTE);
    // Five failures and the denial make six. The try that comes by itself is still ahead here and
    // falls within the next two minutes.
    expect(screen.ticketRequests()).toBe(6);
    await pass(2 * MINUTE);
    expect([screen.engine.way()?.carries, screen.actions.ticket.refreshAttempts()]).toEqual([true, 0]);
  });

  test.each([
    ['one minute', 'in front', 62_000],
    ['five minutes', 'in the background', 5 * MINUTE],
  ])('comes within %s after the service was down past the end of the old one, with the app %s, and the line counts as unavailable till then', async (_, where, waitMs) => {
    const state = () => [screen.engine.way()?.carries, screen.store.get().lineUnavailable];
    if (where !== 'in front') changeAppState('background');
    // The ticket ends at 30 minutes: the fault begins before its renewal, 31 is past the end, and
    // 40 leaves the service down long enough for the tries to have spread out.
    await screen.passUntil(27 * MINUTE);
    const mend = screen.service.faults.set(TICKET_ROUTE, { transport: 'refused' });
    await screen.passUntil(31 * MINUTE);
    expect(state()).toEqual([false, true]);
    await screen.passUntil(40 * MINUTE);
    mend();
    await pass(waitMs);
    expect(state()).toEqual([true, false]);
  });

  test.each([
    ['a refresh', {}, 1],
    ['five refusals', REFUSED, 5],
  ])('goes through when the clock was set back by a day after %s', async (_, fault, times) => {
    const mend = screen.service.faults.set(TICKET_ROUTE, fault);
    // Five refusals reach the limit on attempts, one success only starts the throttle. The bypass
    // lets them follow within a minute.
    for (let tries = 0; tries < times; tries++) await refresh('invalid', { bypassThrottle: true });
    mend();
    // The last refresh now lies a day in the future. Time elapsed since then is negative, and a
    // plain comparison would keep refusing for a day.
    jest.setSystemTime(Date.now() - DAY);
    expect(await refresh('invalid')).toBe('ok');
  });

  test('tells of the limit on connections once, until one has gone through', async () => {
    // The first refusal shows the toast, the second is silent, the success arms it again and the
    // last shows it: two in all.
    for (const isRefused of [true, true, false, true]) {
      screen.service.faults.clear();
      if (isRefused) screen.service.faults.set(TICKET_ROUTE, { refuse: 'CONCURRENT_CONNECTION_LIMIT' });
      await refresh('invalid', { bypassThrottle: true, withinMs: 5_000 });
    }
    expect(screen.toasts).toEqual([CONCURRENT_LIMIT_TOAST, CONCURRENT_LIMIT_TOAST]);
  });

  test('whose profile the engine rejects keeps the old tunnel, which still follows the network', async () => {
    screen.engine.playNext('setProfile', { fails: 'sing_box_parse_config_error' });
    expect(await refresh('invalid')).toBe('MEMBER_TICKET_REFRESH_FAILED');
    screen.expectUpOn(FIRST_NODE);
    moveTo('cellular');
    await pass(3_000);
    // The single reopen is the one for the change of network; the rejected refresh made none.
    expect(screen.reopens()).toBe(1);
  });

  test.each([
    ['setProfile', { neverSettles: true }, 'MEMBER_REFRESH_TIMEOUT_set_profile', 'apply'],
    ['boxOpen', { fails: 'sing_box_dial_error' }, 'MEMBER_TICKET_REFRESH_FAILED', 'open'],
  ] as const)('whose %s ends with %j costs the tunnel, which comes back, and the member hears of it once', async (operation, play, code, failedStage) => {
    screen.engine.playNext(operation, play);
    expect(await refresh('invalid', { withinMs: 65_000 })).toBe(code);
    // The code of a timeout names the raw step, `set_profile`, while the stages record it as
    // `apply`.
    expect(logged('member_ticket_invalid_reticket')).toMatchObject([{ code, failedStage, committed: true }]);
    await pass(5_000);
    expect(screen.toasts).toEqual(['会员重连失败，请重新连接']);
    screen.expectUpOn(FIRST_NODE);
  });

  // Functions, because `screen` is filled only by `beforeEach`. The sign-out does not go through
  // the screen's actions, so the refresh has to notice it by other means.
  const ends = {
    'a stop': () => screen.actions.close.handleStop(),
    'the end of the quota': () => screen.actions.close.closeVpn('quota_expired'),
    'a sign-out': () => closeVpnForSessionEnd('logout'),
  };

  test.each([
    ['a stop', 500],
    ['a stop', 1_500],
    ['the end of the quota', 500],
    ['a sign-out', 500],
    ['a sign-out', 2_100],
  ] as const)('that %s overtakes after %i ms leaves the tunnel down', async (end, afterMs) => {
    // The ticket takes the first second and the profile the next, so 500 ms falls in the request,
    // 1,500 in the profile and 2,100 after both.
    screen.service.faults.set(TICKET_ROUTE, { delayMs: 1_000 });
    screen.engine.playNext('setProfile', { delayMs: 1_000 });
    const outcome = screen.actions.ticket.performMemberTicketRefresh('invalid');
    await pass(afterMs);
    void ends[end]();
    await pass(5_000);
    // A change of network normally reopens the tunnel; after the end it must not bring it back.
    moveTo('cellular');
    // Of a sign-out's close the screen hears only from its watchdog.
    await pass(35_000);
    expect([(await outcome).code, screen.ticketRequests()]).toEqual(['cancelled', 1]);
    screen.expectDown();
  });

  test.each(['the end of the quota', 'a sign-out'] as const)('does not begin while %s closes', async (end) => {
    screen.engine.playNext('boxClose', { delayMs: 3_000 });
    void ends[end]();
    await pass(1_000);
    // One second into a close of three, the refresh is turned away. The 10 s let the close finish
    // before the engine is looked at.
    expect(await refresh('invalid', { withinMs: 10_000 })).toBe('busy');
    expect([screen.engine.state().status, screen.reopens()]).toEqual(['disconnected', 0]);
  });
});

describe('a purchase', () => {
  beforeEach(() => connectFor(30 * MINUTE));

  test('gets the running tunnel one new ticket at once, also right after a renewal', async () => {
    await refresh('renewal');
    requestMemberReticket('purchase');
    await pass(2_000);
    // One reopen for the renewal and one for the purchase, which bypasses the throttle. The gain
    // seen in the quota afterwards is the same purchase and gets no third.
    expect([screen.reopens(), requestMemberReticket('entitlement_gained')]).toEqual([2, 'deduped']);
    screen.expectUpOn(FIRST_NODE);
  });

  test("without a tunnel is served by the next connect's own ticket", async () => {
    await Promise.all([screen.actions.close.handleStop(), pass(1_000)]);
    requestMemberReticket('purchase');
    await Promise.all([screen.actions.connect.handleStart(), pass(5_000)]);
    // The one request is that of the connect itself. Its `opened` event takes the waiting request
    // away, so nothing is left to log.
    expect([screen.ticketRequests(), logged('[VPN620] reticket')]).toEqual([1, []]);
  });

  test('before the start has found the tunnel is served once its node is known', async () => {
    screen.close();
    // Closing the screen removed the handler, so the request is kept until a new dashboard sets
    // one.
    expect(requestMemberReticket('purchase')).toBe('pending');
    resetExitSnapshot();
    // The tunnel shows before its node is known.
    const read = keyValue.get;
    const slowRead = jest.spyOn(keyValue, 'get').mockImplementation((key) => sleep(100).then(() => read(key)));
    const next = createDashboard();
    next.show();
    await pass(3_000);
    slowRead.mockRestore();
    next.end();
    // The handler runs when the tunnel shows and again when the node is known. The first run
    // leaves the request untaken, the second takes it, so there is one reopen.
    expect(screen.reopens()).toBe(1);
  });

  test('that shows in the quota and gets no ticket is asked for once more', async () => {
    screen.service.faults.set(TICKET_ROUTE, REFUSED);
    requestMemberReticket('entitlement_gained');
    await pass(3 * MINUTE);
    // The first failure asks the quota to be read again and sets a flag; the second finds the flag
    // set, so there is no third request.
    expect(screen.ticketRequests()).toBe(2);
  });
});

test.each<[string, () => unknown]>([
  ['whose open failed', () => screen.actions.connect.handleStart()],
  ['for the protocol test, which was not begun', () => screen.actions.diagnose.buildDiagnosticBaseConfig()],
])('a ticket %s does not count as a connected device', async (_, ask) => {
  screen = await connectDashboard();
  await Promise.all([screen.actions.close.handleUserDisconnect(), pass(MINUTE)]);
  screen.engine.playNext('boxOpen', { fails: 'vpn_service_start_failed' });
  void ask();
  await pass(10_000);
  // A ticket was handed out, yet the service lists no connection: one that never carried a tunnel
  // must not use up a device.
  expect([screen.ticketRequests(), screen.service.state.tickets.connections()]).toEqual([1, []]);
});
