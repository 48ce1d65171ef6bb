/*
 * Runs the recovery of open purchases against a simulated shop and checks the result, the requests
 * made and the records left behind. Tests plant records or create them by a submission, often add
 * a fault or a delay, and then recover. Reading buyer.calls() also empties it, so each reading
 * covers just the requests since the last one. Where the member changes midway, the timers are
 * advanced by hand to stop while a request is under way.
 */
import { BY_ATTEMPT, CREATE, draftOf, enterShop, FIRST_ORDER, settle, type Buyer } from '@/tests/fixtures/buyer';
import type { Fault } from '@/tools/service/faults';
import { coldRecover, recoverPending, saveTracked, submitCheckout, submitOrder } from '.';

let buyer: Buyer;
beforeEach(async () => {
  jest.useFakeTimers();
  buyer = await enterShop();
});
afterEach(() => jest.useRealTimers());

const MINUTE = 60_000;
/**
 * Its 23 letters and dashes fit the pattern of 16 to 128 characters that a conflict's key needs
 * before it is looked up.
 */
const KEY = 'a-key-that-no-order-has';
const FOUND = { ok: true, order: { orderId: FIRST_ORDER } };
const failure = (code: string) => ({ ok: false, code });
const CONFLICT = failure('IDEMPOTENCY_CONFLICT');
const recover = (trigger?: string) => settle(recoverPending(trigger));

/**
 * By default a fresh attempt that may have reached the service and has no order; the given fields
 * override any of these.
 */
function plantDoubt(change: object = {}): void {
  const attempt = { idempotencyKey: KEY, draft: draftOf(), savedAt: Date.now() };
  buyer.plant('pending', { ...attempt, orderId: null, mayHaveLanded: true, ...change });
}

// The columns are the title, the change to the record, the trigger, the requests expected in
// order, and the result. In the manual conflict the lookup ends with the code ODD, which equals
// lastCode, so it counts as absent and the answer stays the conflict.
test.each<[string, object, string, string, object | null]>([
  ['sends an attempt in doubt again', {}, 'cold', 'attempt create order', FOUND],
  ['never sends at a manual look', {}, 'manual', 'attempt', failure('PAYMENT_ATTEMPT_NOT_FOUND')],
  ['never sends what was refused', { lastCode: 'ODD' }, 'cold', 'attempt', failure('ODD')],
  ['leaves alone what never left', { mayHaveLanded: false }, 'cold', '', null],
  ['leaves a conflict alone', { conflict: true }, 'cold', '', CONFLICT],
  ['looks a conflict up when asked', { conflict: true, lastCode: 'ODD' }, 'manual', 'attempt', CONFLICT],
  ['distrusts an odd key', { conflict: true, idempotencyKey: 'abc' }, 'manual', '', CONFLICT],
])('the recovery %s', async (_, record, trigger, calls, result) => {
  plantDoubt(record);
  // Wrapped in an object, because toMatchObject does not accept a bare null.
  expect({ result: await recover(trigger) }).toMatchObject({ result });
  expect(buyer.calls()).toBe(calls);
  // A second sending has to carry the recorded key, as a new key could make a second order.
  expect([...buyer.keysSent()]).toEqual(calls.includes('create') ? [KEY] : []);
});

test('it gives up after three tries, each counted before its request; a manual look still finds the order', async () => {
  const { idempotencyKey } = buyer.shop.add(buyer.member);
  plantDoubt({ idempotencyKey });
  const counted: unknown[] = [];
  // Runs at each request and keeps the record as it stands at that moment. The push returns the
  // new length, so the condition holds and the fault applies.
  const when = () => counted.push(buyer.record('pending')) > 0;
  buyer.faults.set(BY_ATTEMPT, { refuse: 'SLOW_DOWN', status: 429, data: { retryAfter: 20 }, times: 3, when });
  for (let run = 0; run < 3; run++) expect(await recover()).toEqual({ ...failure('HTTP_429'), retryAfterSec: 20 });
  expect(counted).toMatchObject([{ autoTries: 1 }, { autoTries: 2 }, { autoTries: 3 }]);
  // The fault is used up after three requests, so this failure comes from the cap and not from the
  // service.
  expect(await recover()).toEqual(failure('RECOVER_CAP'));
  expect(await recover('manual')).toMatchObject(FOUND);
  // The count stays at 3, since a manual look is not counted.
  expect(buyer.record('pending')).toMatchObject({ orderId: FIRST_ORDER, autoTries: 3 });
});

test("a second sending that ends in a provider's error still leads to its order", async () => {
  plantDoubt();
  buyer.shop.failNextCreate({ errorCode: 'PAYMENT_CREATE_UNKNOWN', namesOrder: false });
  expect(await recover()).toMatchObject(FOUND);
});

test.each([
  [9, 'attempt create order'],
  [11, 'attempt'],
])('a checkout in doubt, %d minutes after a preview of ten, takes: %s', async (minutes, calls) => {
  // Both failures are spent on the submission itself, which leaves the attempt in doubt; the one
  // create of the recovery then succeeds. After 9 minutes the preview still holds and the checkout
  // is sent again, after 11 it has lapsed and is only looked up.
  buyer.faults.set(CREATE, { status: 503, times: 2 });
  await settle(submitCheckout(await buyer.previewReset()));
  buyer.calls();
  await jest.advanceTimersByTimeAsync(minutes * MINUTE);
  await recover();
  expect(buyer.calls()).toBe(calls);
  expect(buyer.keysSent().size).toBe(1);
});

test('after half an hour a record is let go, and an attempt in doubt once the service finds no order', async () => {
  const { orderId } = buyer.shop.add(buyer.member, { stage: 'paid' });
  const savedAt = Date.now() - 31 * MINUTE;
  buyer.plant('tracked', { orderId, savedAt });
  buyer.plant('ledger', [{ checkoutId: 'c', idempotencyKey: KEY, savedAt }]);
  plantDoubt({ savedAt });
  expect(await recover()).toBeNull();
  // The single request is the lookup of the pending attempt; the expired tracked and ledger
  // records go without one.
  expect(buyer.calls()).toBe('attempt');
  expect([buyer.record('tracked'), buyer.record('ledger'), buyer.record('pending')]).toEqual([null, null, null]);
  // Age alone does not drop a record that leads to an order, whether it names the order or only a
  // key by which the service finds it.
  for (const doubt of [{ orderId }, { idempotencyKey: buyer.shop.order(orderId).idempotencyKey }]) {
    plantDoubt({ savedAt, ...doubt });
    expect(await recover()).toMatchObject(FOUND);
    expect(buyer.record('pending')).toMatchObject({ orderId });
  }
});

// Each fault has to leave the record in place. That includes the 401: had letGo taken it for a
// real answer, it would have cleared the record and returned null.
test.each<[Fault, string]>([
  [{ transport: 'refused' }, 'NETWORK_ERROR'],
  [{ transport: 'stall' }, 'TIMEOUT'],
  [{ status: 401 }, 'UNKNOWN'],
])('an old attempt stays until the service is reached, so that its paid order is not made again: %j', async (fault, code) => {
  const { idempotencyKey } = buyer.shop.add(buyer.member, { stage: 'paid' });
  plantDoubt({ idempotencyKey, savedAt: Date.now() - 31 * MINUTE });
  const endFault = buyer.faults.set(BY_ATTEMPT, fault);
  expect(await recover('cold')).toMatchObject(failure(code));
  endFault();
  // The old key is still on record, so the submission comes upon the paid order instead of making
  // another.
  expect(await settle(submitOrder(draftOf()))).toMatchObject({ kind: 'ok', isEarlier: true });
  expect(buyer.shop.orders()).toHaveLength(1);
});

test('an old attempt holds nobody up when the service fails to look it up', async () => {
  plantDoubt({ savedAt: Date.now() - 31 * MINUTE });
  // A 500 shows that the service was reached, so unlike a network error it lets the old attempt
  // go.
  buyer.faults.set(BY_ATTEMPT, { status: 500 });
  expect([await recover('cold'), buyer.record('pending')]).toEqual([null, null]);
});

test('a refused attempt and a forgotten order are no open purchase', async () => {
  plantDoubt({ refused: true, lastCode: 'ODD' });
  expect(await recover()).toBeNull();
  // With mayHaveLanded now false, later recoveries skip the record without a request.
  expect(buyer.record('pending')).toMatchObject({ mayHaveLanded: false });

  // The shop has no order 7. While the record is fresh the failure is passed on; at 31 minutes the
  // same answer clears it.
  plantDoubt({ orderId: 7 });
  expect(await recover()).toMatchObject(failure('NOT_FOUND'));
  plantDoubt({ orderId: 7, savedAt: Date.now() - 31 * MINUTE });
  expect(await recover()).toBeNull();
  expect(buyer.record('pending')).toBeNull();
});

test('the tracked order comes first, and one that failed makes way for the next record', async () => {
  await settle(submitOrder(draftOf()));
  const { orderId } = buyer.shop.add(buyer.member);
  await saveTracked(orderId);
  expect(await recover()).toMatchObject({ order: { orderId } });
  buyer.shop.move(orderId, 'failed');
  // The failed order is terminal without success, so its look yields null and the recovery goes on
  // to the pending record, which holds the first order.
  expect(await recover()).toMatchObject(FOUND);
  expect(buyer.record('tracked')).toBeNull();
});

test('the sweep stops at "too many requests", and at the first parked attempt that made an order', async () => {
  const parked = (idempotencyKey: string) => ({ checkoutId: 'c', idempotencyKey, savedAt: Date.now() });
  const [before, made, after] = [KEY, buyer.shop.add(buyer.member).idempotencyKey, `${KEY}-either`].map(parked);
  buyer.plant('ledger', [{ idempotencyKey: 7 }, before, made, after]);
  // The one refusal meets the first valid entry and ends the sweep, so the entry that made an
  // order waits for the next run.
  buyer.faults.set(BY_ATTEMPT, { status: 429, times: 1 });
  expect(await recover()).toBeNull();
  expect(buyer.calls()).toBe('attempt');
  expect(await recover()).toMatchObject(FOUND);
  expect(buyer.calls()).toBe('attempt attempt order');
  // The entry that made an order moves from the ledger to the tracked record, while the one before
  // it, looked up in vain, and the one after it stay.
  expect([buyer.record('ledger'), buyer.record('tracked')]).toMatchObject([[before, after], { orderId: FIRST_ORDER }]);
});

// A paid order that is not yet applied is still open, so it leads to the orders like an unpaid
// one. An expired one is terminal without success and calls for nothing.
test.each([
  ['open', { action: 'orders' }],
  ['paid', { action: 'orders' }],
  ['applied', { action: 'toast', order: { productId: 'MONTHLY' } }],
  ['expired', { action: 'none' }],
] as const)("at the app's start an order that is %s leads to %j", async (stage, action) => {
  await settle(submitOrder(draftOf()));
  buyer.shop.move(FIRST_ORDER, stage);
  expect(await settle(coldRecover())).toMatchObject(action);
});

test("a screen joins the run of the app's start, and takes the result from it", async () => {
  plantDoubt();
  // The cold start begins the run and the screen joins it. That marks the run as shown by a page,
  // so the start gets no action of its own.
  expect(await settle(Promise.all([coldRecover(), recoverPending()]))).toMatchObject([{ action: 'none' }, FOUND]);
  expect(buyer.calls()).toBe('attempt create order');
  // The earlier run is over, so this one begins unmarked and reports the open order.
  expect(await settle(coldRecover())).toEqual({ action: 'orders' });
});

test('another member neither joins a run, nor waits for it, nor gets its order', async () => {
  plantDoubt();
  buyer.faults.set(BY_ATTEMPT, { delayMs: 5000 });
  const first = recoverPending();
  await jest.advanceTimersByTimeAsync(1000);
  await settle(buyer.changeMember());
  // The first run is still held by the delay, so the null can only win the race if the second
  // member does not wait for it.
  expect(await settle(Promise.race([first, recoverPending()]))).toBeNull();
  expect(await settle(first)).toEqual(failure('ACCOUNT_CHANGED'));
  // The tag is compared again before a second sending, so the attempt of the member who left
  // creates nothing.
  expect(buyer.shop.orders()).toEqual([]);
});

test('a tap that waits while the recovery finds its order paid makes no second order', async () => {
  await settle(submitOrder(draftOf()));
  buyer.shop.pay(FIRST_ORDER);
  // Holds the recovery's query for five seconds while it has the submit lock, so that the tap one
  // second later has to wait.
  buyer.faults.set(`/api/v1/payment-orders/${FIRST_ORDER}`, { delayMs: 5000, times: 1 });
  const recovery = coldRecover();
  await jest.advanceTimersByTimeAsync(1000);
  expect(await settle(submitOrder(draftOf()))).toMatchObject({ order: { orderId: FIRST_ORDER, paymentStatus: 'PAID' } });
  expect(await recovery).toMatchObject({ action: 'toast' });
  expect(buyer.shop.orders()).toHaveLength(1);
});

test("a success that arrives after another's sign-in is not told to him, and its record stays", async () => {
  await settle(submitCheckout(await buyer.previewReset()));
  buyer.shop.pay(FIRST_ORDER);
  buyer.faults.set(`/api/v1/payment-orders/${FIRST_ORDER}`, { delayMs: 5000, after: true });
  const recovery = recoverPending();
  await jest.advanceTimersByTimeAsync(1000);
  await settle(buyer.changeMember());
  expect(await settle(recovery)).toEqual(failure('ACCOUNT_CHANGED'));
  // queryOrder compares the tag before it clears anything, so the record remains for its owner.
  expect(buyer.record('pending')).toMatchObject({ orderId: FIRST_ORDER });
});

test("a member's paid order is not asked for in another's name, and stays on record", async () => {
  const { orderId } = buyer.shop.add(buyer.member, { stage: 'paid' });
  plantDoubt({ orderId, savedAt: Date.now() - 31 * MINUTE });
  // The ledger is looked at before the pending record, and its delayed lookup gives time for the
  // change of member.
  buyer.plant('ledger', [{ checkoutId: 'c', idempotencyKey: KEY, savedAt: Date.now() }]);
  buyer.faults.set(BY_ATTEMPT, { delayMs: 5000 });
  const recovery = recoverPending();
  await jest.advanceTimersByTimeAsync(1000);
  await settle(buyer.changeMember());
  expect(await settle(recovery)).toEqual(failure('ACCOUNT_CHANGED'));
  // The tag is checked before each look, so the paid order is never queried. Asked in another's
  // name, the service would deny it, and a record this old would then be cleared.
  expect([buyer.calls(), buyer.record('pending')]).toMatchObject(['attempt', { orderId }]);
});

test('records from the future, as after the clock was set back, hold for half an hour from their first look', async () => {
  const savedAt = Date.now() + 9000 * MINUTE;
  // With three tries spent, the pending attempt meets the cap and is not sent again.
  plantDoubt({ savedAt, autoTries: 3 });
  buyer.plant('ledger', [{ checkoutId: 'c', idempotencyKey: KEY, savedAt }]);
  const order = () => settle(submitOrder(draftOf('YEARLY')));
  await recover();
  // The advances add up to 0 and 29 minutes after the first look, and the two more below make 31,
  // just past the half hour. Until then the doubt blocks even an order for another plan.
  for (const minutes of [0, 29]) {
    await jest.advanceTimersByTimeAsync(minutes * MINUTE);
    expect(await order()).toMatchObject({ code: 'PENDING_UNCERTAIN' });
  }
  await jest.advanceTimersByTimeAsync(2 * MINUTE);
  expect(await recover()).toBeNull();
  expect([buyer.record('ledger'), buyer.record('pending')]).toEqual([null, null]);
  expect(await order()).toMatchObject({ kind: 'ok' });
});
