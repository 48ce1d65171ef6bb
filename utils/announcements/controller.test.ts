/*
 * Drives the announcement controller and its watch together, with the backend replaced by a list
 * of open promises that a test answers by number and in the order it likes. The time, the app
 * state and the storage are faked. Results are read from the controller's state and from the log,
 * where a finished request leaves its trigger. Request 0 is the one that the focus in `start` sets
 * off, so the next tap or trigger makes request 1.
 */
import { makeJwt } from '@/tests/fixtures/jwt';
import { changeAppState } from '@/tests/platform/app-state';
import { failing, keyValue, stored } from '@/tests/platform/key-value';
import { sleep, systemClock } from '@/utils/common/clock';
import { createAnnouncementController } from './controller';
import { type AnnouncementParseResult, networkFail } from './reply';
import { entryVisible, showNewBadge } from './state';
import { createAnnouncementWatch } from './watch';

const SEEN_KEY = 'vpn559.seen.prod.veltrane';
/** Years from the phone's clock. */
const serverTime = '2001-01-01T00:00:00Z';
const absent: AnnouncementParseResult = { kind: 'absent', serverTime };
const broken = networkFail('TIMEOUT');

/**
 * The life counts from the server's time, not the phone's; without one the announcement does not
 * expire.
 */
function present(id: number, lifeMs?: number): AnnouncementParseResult {
  const expiresAt = lifeMs === undefined ? null : new Date(Date.parse(serverTime) + lifeMs).toISOString();
  const announcement = { id, revision: 1, title: 'T', body: 'B', publishedAt: serverTime, expiresAt };
  return { kind: 'present', serverTime, announcement };
}

const pass = (ms = 0) => jest.advanceTimersByTimeAsync(ms);
let leave: () => void;

/** A focused screen whose first request is under way. */
async function start() {
  // The resolvers in the order of asking, so that a test can answer a later request before an
  // earlier one.
  const requests: ((result: AnnouncementParseResult) => void)[] = [];
  const log = jest.fn<void, [string, string, { trigger?: string }?]>();
  const fetch = () => new Promise<AnnouncementParseResult>((resolve) => requests.push(resolve));
  const controller = createAnnouncementController({ fetch, now: systemClock.now, log, storage: keyValue, env: 'prod' });
  const watch = createAnnouncementWatch(controller, systemClock);
  watch.noteToken(makeJwt({ memberAccountId: 1 }));
  leave = watch.focus();
  await pass();
  return {
    controller,
    watch,
    requests,
    heldId: () => controller.getState().announcement?.id,
    lines: () => log.mock.calls.map(([, message]) => message),
    /** Of the requests that have ended. */
    triggers: () => log.mock.calls.flatMap(([, message, data]) => (message.includes('skip') ? [] : (data?.trigger ?? []))),
    async answer(request: number, result: AnnouncementParseResult): Promise<void> {
      // A request that is due may still wait for a promise, so this lets it go out first; the
      // check then keeps the optional call from passing over an absent one in silence.
      await pass();
      expect(requests.length).toBeGreaterThan(request);
      requests[request]?.(result);
      await pass();
    },
  };
}

beforeEach(() => {
  jest.useFakeTimers();
  changeAppState('active');
  stored.clear();
  failing.clear();
});
afterEach(() => {
  leave();
  jest.useRealTimers();
});

it('asks on focus, every five minutes, on a return and when the network is back; never while unseen', async () => {
  const { watch, answer, triggers, requests } = await start();
  await answer(0, absent);
  await pass(300_000);
  await answer(1, absent);
  // Of these three, only the change from offline to online counts, so one request follows.
  [false, true, false].forEach(watch.noteOffline);
  await answer(2, absent);
  changeAppState('background');
  [true, false].forEach(watch.noteOffline);
  await pass(600_000);
  changeAppState('active');
  await answer(3, absent);
  leave();
  ['background', 'active'].forEach(changeAppState);
  await pass(600_000);
  expect(triggers()).toEqual(['focus', 'poll', 'network', 'foreground']);
  expect([requests.length, jest.getTimerCount()]).toEqual([4, 0]);
});

it('folds what comes during a request into one more, except a poll and what a left screen wanted', async () => {
  const { controller, answer, triggers, requests } = await start();
  // The account replaces the network as the one trigger remembered, and the poll leaves it there,
  // hence a single `account-coalesced`.
  for (const trigger of ['network', 'account', 'poll'] as const) expect(await controller.refresh(trigger)).toBeNull();
  await answer(0, absent);
  void controller.refresh('network');
  leave();
  await answer(1, absent);
  expect([triggers(), requests.length]).toEqual([['focus', 'account-coalesced'], 2]);
});

it("counts the time that is left from the request's start, and tells nobody of the ticks before", async () => {
  const { controller, answer } = await start();
  // Of a life of 10 s, 4 s pass on the way, which leaves 6 s from the answer.
  await pass(4_000);
  await answer(0, present(1, 10_000));
  const listener = jest.fn();
  controller.subscribe(listener);
  await pass(5_999);
  expect([entryVisible(controller.getState()), listener.mock.calls.length]).toEqual([true, 0]);
  await pass(1);
  expect([entryVisible(controller.getState()), listener.mock.calls.length]).toEqual([false, 1]);
});

// The held announcement lives 400 ms, so a wait of 500 outlasts it. In the third row the new one
// has a life of 500 counted from the tap, and is over as its answer arrives.
it.each([
  ['a newer one', 0, present(2), 'show', 2],
  ['none', 0, absent, 'absent', undefined],
  ['one that has expired on its way', 500, present(2, 500), 'absent', undefined],
  ['a failure', 0, broken, 'error', 1],
  ['a failure after the held one has expired', 500, broken, 'absent', undefined],
])('a tap that is answered with %s', async (_, afterMs, result, outcome, held) => {
  const { controller, answer, heldId } = await start();
  await answer(0, present(1, 400));
  const opening = controller.open();
  await pass(afterMs);
  await answer(1, result);
  expect(await opening).toMatchObject({ outcome, announcement: outcome === 'show' ? { id: held } : null });
  expect(heldId()).toBe(held);
});

it('lets every tap ask, and answers it with no older request than its own', async () => {
  const { controller, answer, heldId, lines } = await start();
  const openings = Promise.all([controller.open(), controller.open()]);
  // This request is older than both taps and settles neither; request 2 is the newest and settles
  // both, so the answer to request 1 comes too late and is dropped.
  await answer(0, present(1));
  await answer(2, present(3));
  expect(await openings).toMatchObject([{ announcement: { id: 3 } }, { announcement: { id: 3 } }]);
  await answer(1, absent);
  expect([heldId(), lines().at(-1)]).toEqual([3, '[vpn559-ann-skip] reason=stale-gen']);
});

it('begins afresh for another account, whose request an old answer neither settles nor ends', async () => {
  const { controller, watch, answer, heldId, triggers } = await start();
  const opening = controller.open();
  await answer(1, present(1));
  await opening;
  watch.noteToken(makeJwt({ memberAccountId: 1, renewed: true }));
  expect(heldId()).toBe(1);
  const late = controller.open();
  watch.noteToken(makeJwt({ memberAccountId: 2 }));
  expect([heldId(), await late]).toEqual([undefined, { outcome: 'stale', announcement: null }]);
  // This request and the new account's first one bear the same number, and the epoch tells them
  // apart. The null for a poll shows that the new request still counts as under way.
  await answer(0, present(1));
  expect([heldId(), await controller.refresh('poll')]).toEqual([undefined, null]);
  await answer(3, present(2));
  expect([heldId(), triggers().at(-1)]).toEqual([2, 'account']);
});

// Number would read 7 from each of the last two texts, yet a stored value that is not written as a
// plain decimal counts as nothing read.
it.each([
  ['7', false],
  ['6', true],
  ['07', true],
  ['7e0', true],
])('with "%s" stored as read, announcement 7 is new: %s', async (text, isNew) => {
  stored.set(SEEN_KEY, text);
  const { controller, answer } = await start();
  await answer(0, present(7));
  expect(showNewBadge(controller.getState())).toBe(isNew);
});

it('asks only once it knows what was read, so that no badge flashes', async () => {
  jest.spyOn(keyValue, 'get').mockImplementationOnce(() => sleep(50).then(() => '7'));
  const { requests } = await start();
  expect(requests).toHaveLength(0);
  await pass(50);
  expect(requests).toHaveLength(1);
});

it.each(['get', 'set'] as const)('remembers what was read in memory only, once a %s has failed', async (operation) => {
  // Set before `start`, because creating the controller already reads the storage.
  failing.add(operation);
  const { controller, answer } = await start();
  controller.markSeen(6);
  await answer(0, present(7));
  failing.clear();
  // The storage works again by now, but after one failure nothing more is written to it.
  controller.markSeen(7);
  expect([showNewBadge(controller.getState()), stored.has(SEEN_KEY)]).toEqual([false, false]);
});
