/*
 * Plays denials, clues and the owner's answers against a detector on fake timers, then checks the
 * markers, actions and snapshot that result. `answer` lets time pass until the pending fetch,
 * answers it and returns the seconds waited, so a returned number belongs to the delay set before
 * that answer. Reading the markers or actions also empties them, which is why some calls ignore
 * what they return. The random number is 0 unless a test sets it, which makes the usual delay one
 * second.
 */
import { DENIED, playDetector, type PlayedDetector } from '@/tests/fixtures/rt-detector';
import type { MemberRtFetchResult } from '.';

type Result = MemberRtFetchResult['result'];

const FIRST_FETCH = { action: 'fetch', id: 1, cause: 'a' };
const CANCEL = { action: 'cancel' };

let play: PlayedDetector;
const snapshot = () => play.detector.snapshot();
const clue = () => play.failLeg('vless-fb', DENIED);

/** A hit, after the grace of a rebuilt engine and the pause between two triggers. */
function denyAgain(seconds = 60): void {
  play.sitOutGrace(seconds);
  // These two reads throw away what came before, so that a test sees only what the new denial
  // causes.
  play.markers();
  play.actions();
  play.deny();
}

function failUntilRed(): void {
  // The bound keeps the loop from running for ever if red is never lit; 14 failures are enough
  // with the random number 0.
  for (let tries = 0; tries < 20 && !snapshot().red; tries++) play.answer('network');
}

/** Each test begins at 30 s with a fetch planned for a second later. */
beforeEach(() => {
  jest.useFakeTimers({ now: 0 });
  play = playDetector();
  play.sitOutGrace();
  play.deny();
  play.markers();
});
afterEach(() => jest.useRealTimers());

describe('a denial', () => {
  test('brings one fetch, and the new ticket a new grace', () => {
    play.pass(1);
    // One denied line is not yet a hit. The second one is, but with a fetch under way it brings a
    // marker and no further fetch.
    play.fail(DENIED, 3);
    expect(play.markers()).toEqual([]);
    play.fail(DENIED, 4);
    expect([play.actions(), play.awaiting]).toEqual([[FIRST_FETCH], [true]]);
    expect(play.markers()).toEqual(['suppressed cause=a reason=backoff']);

    play.answer('switched', { nodeId: 8, legs: 5, host: 'dynamic', ms: 120 });
    expect(play.markers()).toEqual(['ok cause=a result=switched host=dynamic ms=120']);
    expect([play.actions(), play.awaiting]).toEqual([[{ action: 'apply-ticket', id: 1 }], [true, false]]);
    // The grace left is the 60 s cap rather than 30 s, because no line of the rebuilt engine has
    // come yet to anchor its uptime.
    expect(snapshot()).toMatchObject({ slot: null, cycles: 1, node: 8, legs: 5, graceLeftMs: 60_000 });
  });

  test.each([
    [1, 10],
    [7, 10],
    [NaN, 5.5],
  ])('with the random number %d is fetched for after %d s', (random, seconds) => {
    // The fetch planned in `beforeEach` has its delay already, so it is answered first and the
    // number under test shapes the second one.
    play.answer('new');
    play.owner.random = random;
    denyAgain();
    // The delay is 1 + 9 × random: 7 is cut to 1 and gives 10 s, while NaN falls back to 0.5 and
    // gives 5.5 s.
    expect(play.answer('new')).toBe(seconds);
  });

  test('within a minute of the last one waits, and its window stays full meanwhile', () => {
    play.answer('cancelled');
    expect([play.markers(), play.awaiting]).toEqual([['suppressed cause=a reason=teardown'], [true, false]]);
    // The trigger was at 30 s and the answer at 31 s, so this leads to 89 s, a second before the
    // minute is over. The pause runs from the trigger, not from the answer.
    play.pass(58);
    play.deny();
    expect(snapshot().slot).toBeNull();
    play.pass(1);
    // A single line is enough here, because the denials from a second ago are still in the window.
    play.fail(DENIED, 2);
    expect(snapshot()).toMatchObject({ slot: 'timer', seq: 2 });
  });

  test('is fetched for although the clock was set back by a day', () => {
    play.answer('cancelled');
    // By the clock the minute would now take another day. The lines carry uptime 90, which is 60 s
    // after the first trigger.
    jest.setSystemTime(Date.now() - 86_400_000);
    // The engine counts its own seconds.
    [1, 2].forEach((id) => play.write(`[${id} 5ms] connection: ${DENIED}`, 90));
    expect(snapshot()).toMatchObject({ slot: 'timer', seq: 2 });
  });

  test('holds the slot until its own answer comes', () => {
    // Too early: the fetch is still a timer, so the answer finds nobody waiting. After that, a
    // whole hour does not free the slot, and neither does an answer with the wrong id.
    play.detector.onFetchResult({ result: 'new' });
    play.pass(3_600);
    play.detector.onFetchResult({ id: 2, result: 'new' });
    play.deny();
    expect(snapshot()).toMatchObject({ slot: 'fetch', seq: 1, cycles: 0 });
    // An answer without an id is taken for the latest fetch.
    play.detector.onFetchResult({ result: 'new' });
    expect(snapshot()).toMatchObject({ slot: null, cycles: 1 });
  });
});

describe('cycles', () => {
  test.each<[Result, Result, string]>([
    ['new', 'new', 'line-unavailable'],
    ['forbidden', 'new', 'line-unavailable'],
    ['new', 'no-entitlement', 'no-entitlement'],
    ['not-found', 'not-found', 'no-entitlement'],
  ])('after %s and %s the third denial gives up with %s, and a clue does nothing', (first, second, page) => {
    // A new ticket and a refusal each count as one cycle, so any of these pairs reaches the limit
    // of two. The page follows from the second answer alone.
    play.answer(first);
    denyAgain();
    play.answer(second);
    play.sitOutGrace(60);
    clue();
    expect(play.markers().at(-1)).toBe('suppressed cause=c reason=max-cycles leg=vless-fb fail=1/3');
    denyAgain(0);
    // A further hit after giving up must not ask the owner to give up again, so one action is
    // expected.
    play.deny();
    expect([play.actions(), snapshot().slot]).toEqual([[{ action: 'giveup', page }], null]);
    expect(play.markers()).toContain('giveup cause=a cycles=2');
  });

  test.each([
    [600, undefined, null],
    [601, 'cycle-reset cause=a after_ok_s=601 cycles=2 same=0', 'timer'],
  ])('a second ticket that held for %i s', (seconds, marker, slot) => {
    play.answer('new');
    denyAgain();
    play.answer('new');
    // The ticket must have held for more than 600 s, so exactly 600 resets nothing and the denial
    // gives up. At 601 the count starts over and a fetch is planned.
    denyAgain(seconds);
    expect([play.markers().find((text) => text.startsWith('cycle-reset')), snapshot().slot]).toEqual([marker, slot]);
  });

  test.each([
    ['connections', () => play.deny()],
    ['a leg', clue],
  ])('a ticket has not held when %s were denied within its grace', (_, deny) => {
    play.answer('new');
    deny();
    denyAgain(700);
    // The first denial after a ticket ends the time it held, here at about 0 s. The 700 s that
    // follow do not count, so the cycle stays.
    expect(snapshot()).toMatchObject({ slot: 'timer', cycles: 1 });
  });

  test('nor has it when a leg was denied after its grace', () => {
    play.answer('new');
    play.sitOutGrace();
    clue();
    denyAgain(700);
    // The leg's denial ends the holding time after 30 s, far short of ten minutes.
    expect(snapshot().cycles).toBe(1);
  });

  test('the same ticket counts anew once it has held for ten minutes', () => {
    play.answer('same');
    denyAgain(601);
    play.answer('same');
    // Without the reset this would be the second time in a row and would light red.
    expect(snapshot()).toMatchObject({ red: null, same: 1 });
  });

  test('a ticket that did not reach the engine is taken back, once', () => {
    play.answer('switched', { nodeId: 8, legs: 5 });
    play.markers();
    // Only fetch 1 has a ticket to take back. The wrong id changes nothing, and the third call
    // finds that the ticket is already gone.
    play.detector.onEvent('apply-failed', { id: 2, why: 'OTHER_FETCH' });
    play.detector.onEvent('apply-failed', { id: 1, why: 'OPEN_FAILED' });
    play.detector.onEvent('apply-failed', { id: 1, why: 'AGAIN' });
    expect(play.markers()).toEqual(['apply-failed cause=a id=1 why=OPEN_FAILED cycles=0']);
    // Node 7 and 3 legs are what the connection had before the switch to node 8.
    expect(snapshot()).toMatchObject({ cycles: 0, node: 7, legs: 3 });
  });
});

describe('failures that may pass', () => {
  test.each([
    [0, [8, 15, 30, 60, 60]],
    [0.5, [15, 30, 60, 120, 120]],
    [1, [23, 45, 90, 120, 120]],
  ])('with the random number %d are tried again after %j s', (random, expected) => {
    play.owner.random = random;
    const results: Result[] = ['network', 'timeout', '5xx', 'unavailable', 'retry-later', 'other'];
    // The first number is the wait for the fetch planned in `beforeEach`, so it is cut off. The
    // rest are 15, 30, 60, 120 and 120 times 0.5 + random, rounded and capped at 120: with 0 the
    // first is 7.5, hence 8, and with 1 the fourth would be 180.
    expect(results.map((result) => play.answer(result)).slice(1)).toEqual(expected);
    expect(snapshot()).toMatchObject({ busyTries: 6, cycles: 0 });
  });

  test('wait as long as the service asks, within bounds, without taking a step', () => {
    play.answer('retry-later', { retryAfter: 300, http: 429, code: 'SLOW' });
    expect(play.markers()).toEqual(['retry cause=a why=retry-later next=120 http=429 host=builtin ms=0']);
    const waits = [
      play.answer('retry-later', { retryAfter: 0 }),
      play.answer('other', { code: 'ODD', retryAfter: 99 }),
    ];
    expect(play.markers()).toEqual(['retry cause=a why=other next=8 host=builtin ms=0 code=ODD']);
    // Asking for 300 gives 120 and asking for 0 gives 1. The 99 that comes with `other` is
    // ignored, and as no step was taken before, the wait is the first one, 15 × 0.5 rounded to 8.
    expect([...waits, play.answer('same'), snapshot().busyTries]).toEqual([120, 1, 8, 0]);
  });

  test('are forgotten with a ticket from elsewhere', () => {
    play.answer('network');
    play.detector.ticketRenewedElsewhere();
    expect(snapshot().busyTries).toBe(0);
  });

  test('end in red after ten minutes, which is released ten minutes later', () => {
    failUntilRed();
    // The 13 waits between 14 failures are 8, 15, 30 and ten times 60, 653 s together. The failure
    // before came at 593 s, still under the limit of 600.
    expect(play.markers()).toEqual([
      'stop cause=a tries=14 dur=653 host=builtin ms=0',
      'line state=unavailable reason=fetch-failed',
    ]);
    expect([play.actions(), snapshot().busyTries]).toEqual([[{ action: 'light-red', reason: 'fetch-failed' }], 0]);
    // One second before the release a hit is still suppressed.
    denyAgain(599);
    expect(play.markers().at(-1)).toBe('suppressed cause=a reason=stopped');
    play.pass(1);
    expect(play.actions()).toEqual([{ action: 'clear-red', reason: 'auto-release' }]);
    play.deny();
    expect(snapshot()).toMatchObject({ red: null, slot: 'timer' });
  });
});

describe('the same ticket twice', () => {
  test.each<[string, () => void, number]>([
    ['user-reconnect', () => play.detector.onEvent('connected'), 0],
    ['disconnect', () => play.detector.onEvent('disconnected'), 0],
    ['node-switch', () => play.detector.onEvent('node-switch', { nodeId: 8 }), 0],
    ['renewed', () => play.detector.ticketRenewedElsewhere({ nodeId: 7 }), 2],
  ])('is red until %s', (reason, end, counted) => {
    play.answer('same');
    expect(snapshot().red).toBeNull();
    denyAgain();
    play.answer('same');
    play.pass(3_600);
    // Neither an hour nor a rebuild with the old ticket puts this red out; unlike the red for
    // failed fetches, it has no release of its own.
    play.detector.ticketRenewedElsewhere({ newTicket: false });
    expect(play.actions()).toEqual([{ action: 'light-red', reason: 'same-ticket' }]);
    end();
    expect(play.actions()).toEqual([{ action: 'clear-red', reason }]);
    // A renewal ends the trouble but keeps the counts at 2, while the other three events start
    // over from 0.
    expect(snapshot()).toMatchObject({ red: null, same: counted, seq: counted });
  });
});

describe('a clue', () => {
  beforeEach(() => {
    play.answer('cancelled');
    play.pass(60);
  });

  test('that changes nothing is not fetched for again, and holds the next one back ever longer', () => {
    // The seconds are the steps of the backoff, counted from the answer, with the last one
    // repeated.
    for (const [result, seconds] of [['same', 60], ['network', 120], ['forbidden', 300], ['same', 300]] as const) {
      clue();
      play.answer(result);
      play.pass(seconds - 1);
      clue();
      expect(play.markers().at(-1)).toBe('suppressed cause=c reason=clue-backoff leg=vless-fb fail=1/3');
      play.pass(1);
    }
    // Of the four answers only the refusal counts as a cycle. `same` and `network` leave their
    // counters alone when a clue was the cause.
    expect(snapshot()).toMatchObject({ red: null, same: 0, busyTries: 0, cycles: 1, fetchId: 5 });
    // Both entries stem from the denial before the test; fetches for a clue do not touch the flag.
    expect(play.awaiting).toEqual([true, false]);
  });

  test('does not hold back a denial, whose new ticket starts the steps over', () => {
    clue();
    play.pass(1);
    expect(play.actions().at(-1)).toEqual({ action: 'fetch', id: 2, cause: 'c' });
    play.answer('same');
    // This falls within the 60 s for which clues are held back, and is fetched for all the same.
    play.deny();
    play.answer('new');
    play.sitOutGrace(60);
    clue();
    play.answer('same');
    // The new ticket has reset the steps, so the next hold is 60 s again and not 120.
    expect(play.markers()).toEqual(['ok cause=c result=same next=60 host=builtin ms=0']);
  });
});

describe('a busy owner', () => {
  test('puts the fetch off until it says that it is idle', () => {
    play.owner.isBusy = true;
    // The fetch is put off at 31 s and the owner polled each second from then on. At 60.5 s the
    // test stands between two polls, and the polls so far have added no marker.
    play.pass(30.5);
    expect([play.markers(), play.actions()]).toEqual([['suppressed cause=a reason=busy'], [CANCEL]]);
    play.owner.isBusy = false;
    play.detector.busyChanged();
    // A wait of 1 s shows that `busyChanged` planned the fetch at once; leaving it to the next
    // poll would have made it 1.5 s.
    expect([play.awaiting.at(-1), play.answer('new')]).toEqual([true, 1]);
  });

  test('that answers so is asked every second', () => {
    play.answer('busy', { code: 'in_flight' });
    expect([play.markers(), play.awaiting]).toEqual([['suppressed cause=a reason=busy code=in_flight'], [true]]);
    play.owner.isBusy = true;
    play.pass(5);
    play.owner.isBusy = false;
    // One second to the next poll, and one more for the delay of the newly planned fetch.
    play.pass(2);
    expect(play.actions()).toEqual([CANCEL, { ...FIRST_FETCH, id: 2 }]);
  });
});

describe('a fetch of a tunnel that is gone', () => {
  test.each([
    ['user-stop', 'teardown'],
    ['disconnected', 'not-connected'],
    ['connected', 'teardown'],
    ['node-switch', 'teardown'],
  ] as const)('after %s does not run', (event, reason) => {
    play.detector.onEvent(event);
    expect(play.awaiting).toEqual([true, false]);
    play.pass(1);
    // A disconnect drops the plan at once. After the other events it stays until its timer rings,
    // and is then refused for its state or generation.
    expect([play.markers(), play.actions()]).toEqual([[`suppressed cause=a reason=${reason}`], [CANCEL]]);
  });

  test.each<[string, () => void]>([
    ['a stop', () => play.detector.onEvent('user-stop')],
    ['a switch', () => play.detector.onEvent('node-switch')],
    ['a renewal', () => play.detector.ticketRenewedElsewhere()],
  ])('after %s has its answer ignored', (_, end) => {
    play.pass(1);
    end();
    // The id is still that of the latest fetch, so it is the emptied slot that makes the answer
    // count for nothing.
    play.detector.onFetchResult({ id: 1, result: 'network' });
    expect(snapshot()).toMatchObject({ slot: null, busyTries: 0, awaitingFirst: false });
  });

  test('is not revived by having been put off', () => {
    play.answer('busy');
    play.detector.onEvent('node-switch');
    // The deferred plan keeps its old generation, so it is refused even after a poll has found the
    // owner idle and planned it again.
    play.pass(5);
    expect(snapshot()).toMatchObject({ slot: null, fetchId: 1 });
  });

  test('makes room for the first denial of the next', () => {
    play.answer('throttled', { until: Date.now() + 300_000 });
    play.detector.onEvent('connected');
    denyAgain(30);
    expect(play.markers().slice(-2)).toEqual(['suppressed cause=a reason=teardown', 'trigger cause=a seq=1 conns=2']);
    // Long enough for the old plan, due after about 300 s, to ring too if its timer had survived.
    play.pass(600);
    expect(play.actions()).toEqual([CANCEL, { ...FIRST_FETCH, id: 2 }]);
  });
});

describe('a late fetch', () => {
  const comeBack = (seconds: number, meanwhile = (): void => undefined) => {
    play.detector.setForeground(false);
    // Sleep moves the clock without running the timers that fall due.
    play.sleep(seconds);
    meanwhile();
    play.detector.setForeground(true);
  };

  // The fetch is due after 1 s. At 2.999 s it is 1.999 s late, which is within the slack and not
  // reported; at 721 s it is 720 s late with no recent denial, and is called off.
  test.each([
    [0.5, []],
    [2.999, [FIRST_FETCH]],
    [31, [{ ...FIRST_FETCH, late: 30_000, fgCatchUp: true }]],
    [721, [CANCEL]],
  ])('is caught up with after %d s in the background', (seconds, expected) => {
    comeBack(seconds);
    expect(play.actions()).toEqual(expected);
    expect(jest.getTimerCount()).toBe(expected.length === 0 ? 1 : 0);
  });

  test('runs with the next line when the denials still go on, and its marker says how late', () => {
    play.sleep(720);
    play.fail(DENIED, 1);
    play.detector.setForeground(true);
    play.pass(1);
    // The line itself set the fetch off, 719 s late, so `fgCatchUp` is missing and the return to
    // the foreground finds nothing left to do.
    expect(play.actions()).toEqual([{ ...FIRST_FETCH, late: 719_000 }]);
    play.answer('not-found');
    expect(play.markers()).toEqual(['fail cause=a why=not-found host=builtin ms=0 late=719000']);
  });

  test('is stale when the denials were only delivered late, and that ends the streak', () => {
    play.answer('network');
    // The retry was due 8 s after the failure, hence 720 s late. The lines arrive now but were
    // written at uptime 100, so they do not show that the denials still go on.
    comeBack(728, () => play.write(`connection: ${DENIED}`, 100));
    expect(play.markers().at(-1)).toBe('suppressed cause=a reason=stale late=720000 fg=0');
    expect(snapshot()).toMatchObject({ slot: null, busyTries: 0 });
  });

  test.each([
    [600, false, 'fetch', 1],
    [1_200, false, null, 0],
    [1_200, true, 'fetch', 0],
  ])('after a throttle of %i s, denials going on: %s', (seconds, goOn, slot, busyTries) => {
    play.answer('network');
    // `until` is worked out before `answer` waits 8 s for the retry, so those are added to make
    // the throttle last exactly `seconds` from the answer. Only above 600 s does the plan need
    // fresh denials and the streak end.
    play.answer('throttled', { until: Date.now() + 8_000 + seconds * 1000 });
    play.pass(seconds);
    expect(snapshot()).toMatchObject({ slot: 'timer', busyTries });
    if (goOn) play.fail(DENIED, 1);
    play.pass(1);
    expect(snapshot().slot).toBe(slot);
  });

  test('after a long throttle still needs denials when a busy owner has put it off', () => {
    play.answer('throttled', { until: Date.now() + 1_200_000 });
    play.owner.isBusy = true;
    play.pass(1_205);
    play.owner.isBusy = false;
    play.pass(5);
    // The second fetch is punctual, yet stale: the plan carried its need for fresh denials through
    // being put off.
    expect(play.markers()).toEqual(['suppressed cause=a reason=busy', 'suppressed cause=a reason=stale']);
  });

  test('a release of red that was slept through is caught up with too', () => {
    failUntilRed();
    comeBack(600);
    expect([play.actions().at(-1), jest.getTimerCount()]).toEqual([{ action: 'clear-red', reason: 'auto-release' }, 0]);
  });
});

test.each<[string, () => unknown]>([
  ['a planned fetch', () => undefined],
  ['a fetch under way', () => play.pass(1)],
  ['a fetch put off', () => play.answer('busy')],
  ['red', failUntilRed],
])('disposed with %s, it leaves no timer and does nothing more', (_, prepare) => {
  prepare();
  const { detector } = play;
  detector.dispose();
  expect(jest.getTimerCount()).toBe(0);
  play.markers();
  play.actions();
  // Taken after disposal, when the grace is reported as 0, so the hour of sleep below cannot alter
  // it.
  const before = snapshot();
  detector.onFetchResult({ result: 'new' });
  detector.busyChanged();
  detector.ticketRenewedElsewhere();
  detector.onEvent('connected');
  play.sleep(3_600);
  [false, true].forEach(detector.setForeground);
  play.deny();
  expect([play.markers(), play.actions(), snapshot()]).toEqual([[], [], before]);
});
