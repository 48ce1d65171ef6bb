/*
 * Checks that buying a plan makes one order at most per attempt, whatever happens to the requests
 * on their way. Faults are laid on a simulated service, a purchase is sent, and the tests compare
 * the answer, the requests in their order, the idempotency keys and the stored pending record.
 * Time is faked, since much depends on the half hour for which a doubt holds. In the lists of
 * calls, "create" makes an order, "attempt" looks one up by its attempt and "order" by its id.
 */
import { BY_ATTEMPT, CREATE, draftOf, enterShop, FIRST_ORDER, settle, type Buyer } from '@/tests/fixtures/buyer';
import { failing, stored } from '@/tests/platform/key-value';
import type { Fault } from '@/tools/service/faults';
import { paymentSwitch } from '@/utils/commerce/payment-switch';
import { recoverPending, saveTracked, submitOrder } from '.';

let buyer: Buyer;
beforeEach(async () => {
  jest.useFakeTimers();
  buyer = await enterShop();
});
afterEach(() => jest.useRealTimers());

const buy = (productId?: string) => settle(submitOrder(draftOf(productId)));
/** The first fault strikes the first request to make the order, the second the next. */
const strike = (...faults: Fault[]) => faults.reverse().forEach((fault) => buyer.faults.set(CREATE, { ...fault, times: 1 }));

const SILENCE: Fault = { transport: 'stall' };
const BUSY: Fault = { status: 503 };
const LIMIT: Fault = { refuse: 'OPEN_ORDER_LIMIT_REACHED' };
const BOUGHT = { kind: 'ok', order: { orderId: FIRST_ORDER } };
const BLOCKED = { kind: 'error', code: 'PENDING_UNCERTAIN', uncertain: true };
/**
 * With no order id and mayHaveLanded true, the record blocks other products while it is fresh.
 * NOT_MADE differs only in the flag and blocks nothing.
 */
const IN_DOUBT = { orderId: null, mayHaveLanded: true };
const NOT_MADE = { orderId: null, mayHaveLanded: false };
const uncertain = (code: string | null) => ({ kind: 'error', code, uncertain: true });
const certain = (code: string) => ({ kind: 'error', code, uncertain: false });

// The same refusal weighs differently after a time-out: the silent first request may have made an
// order, so the limit refusal clears the record when it comes first but leaves it in doubt when it
// comes second. An unlisted refusal such as ODD is looked up by attempt before it counts as
// certain, and that lookup is skipped when an earlier request went unanswered. A fault with
// `after` strikes once the order is made, so the repeat receives that order instead of a second
// one.
test.each<[string, Fault[], string, object, object | null]>([
  ['no fault', [], 'create', BOUGHT, { orderId: FIRST_ORDER, mayHaveLanded: true }],
  ['one time-out', [{ ...SILENCE, after: true }], 'create create', BOUGHT, { orderId: FIRST_ORDER }],
  ['two time-outs', [SILENCE, SILENCE], 'create create', { kind: 'unknown', cause: 'timeout' }, IN_DOUBT],
  ['a 5xx', [BUSY], 'create', { kind: 'unknown', cause: 'server' }, IN_DOUBT],
  ['a body that breaks off', [{ flow: 'broken' }], 'create', uncertain(null), { ...IN_DOUBT, lastCode: 'HTTP_200' }],
  ['no network', [{ transport: 'drop' }], 'create', certain('NETWORK_ERROR'), { mayHaveLanded: false }],
  ['no network after a time-out', [SILENCE, { transport: 'drop' }], 'create create', uncertain('NETWORK_ERROR'), IN_DOUBT],
  ['a definitive refusal', [LIMIT], 'create', certain('OPEN_ORDER_LIMIT_REACHED'), null],
  [
    'a definitive refusal after a time-out',
    [SILENCE, LIMIT],
    'create create',
    uncertain('OPEN_ORDER_LIMIT_REACHED'),
    { ...IN_DOUBT, lastCode: 'OPEN_ORDER_LIMIT_REACHED' },
  ],
  [
    'a refusal that names the order',
    [{ refuse: 'ORDER_CREATE_PENDING_RECOVERY', data: { orderId: 12 } }],
    'create',
    uncertain('ORDER_CREATE_PENDING_RECOVERY'),
    { orderId: 12 },
  ],
  ['any other refusal', [{ refuse: 'ODD', data: { orderId: 12 } }], 'create attempt', certain('ODD'), NOT_MADE],
  ['any other refusal after a time-out', [SILENCE, { refuse: 'ODD' }], 'create create', uncertain('ODD'), IN_DOUBT],
  ['a conflict', [{ refuse: 'IDEMPOTENCY_CONFLICT' }], 'create', uncertain('IDEMPOTENCY_CONFLICT'), IN_DOUBT],
])('after %s the answer and the record say what may exist', async (_, faults, calls, result, record) => {
  strike(...faults);
  expect(await buy()).toMatchObject(result);
  expect(buyer.calls()).toBe(calls);
  // A repeat after a time-out must carry the same key, or the service could not tell it from a new
  // purchase.
  expect(buyer.keysSent().size).toBe(1);
  expect(buyer.record('pending')).toEqual(record && expect.objectContaining(record));
});

// What the second purchase does depends on what the first left behind: a request that never left
// or was plainly refused is sent again at once, one that may have landed is looked up first, and a
// conflict is answered from the record without a request.
test.each<[string, Fault, string, object]>([
  ['sends again what never left', { transport: 'drop' }, 'create', BOUGHT],
  ['sends again what the service does not know', BUSY, 'attempt create', BOUGHT],
  ['sends again what was refused', { refuse: 'ODD' }, 'create', BOUGHT],
  ['sends again after a bare "too many requests"', { status: 429 }, 'create', BOUGHT],
  ['takes the order that was made', { ...BUSY, after: true }, 'attempt order', BOUGHT],
  ['only looks for what broke off', { flow: 'broken', status: 200, body: {} }, 'attempt', BLOCKED],
  ['asks nothing after a conflict', { refuse: 'IDEMPOTENCY_CONFLICT' }, '', uncertain('IDEMPOTENCY_CONFLICT')],
])('the same purchase again %s', async (_, fault, calls, result) => {
  strike(fault);
  await buy();
  // Reading the calls empties the list, so the next check sees the second purchase alone. The keys
  // are not emptied: a size of 1 means that both purchases shared one.
  buyer.calls();
  expect(await buy()).toMatchObject(result);
  expect(buyer.calls()).toBe(calls);
  expect(buyer.keysSent().size).toBe(1);
});

test('a refused order that could not be looked up holds a plan back only until it can', async () => {
  strike({ refuse: 'PAYMENT_METHOD_UNAVAILABLE' });
  // Two lookups fail: the one right after the refusal and the one that the first YEARLY tap makes.
  // The third answers that there is no order, so the last tap may create. That gives one create,
  // three attempts and one create.
  buyer.faults.set(BY_ATTEMPT, { transport: 'drop', times: 2 });
  expect(await buy()).toMatchObject(uncertain('PAYMENT_METHOD_UNAVAILABLE'));
  expect(await buy('YEARLY')).toMatchObject(BLOCKED);
  expect(await buy('YEARLY')).toMatchObject(BOUGHT);
  expect(buyer.calls()).toBe('create attempt attempt attempt create');
});

test.each<[string, Fault[]]>([
  ['was refused after a time-out', [SILENCE, { refuse: 'ODD' }]],
  ['met a conflict', [{ refuse: 'IDEMPOTENCY_CONFLICT' }]],
])('the same purchase is free again half an hour after it %s', async (_, faults) => {
  strike(...faults);
  await buy();
  // One minute past the half hour the old attempt no longer binds, so the purchase goes out under
  // a second key.
  await jest.advanceTimersByTimeAsync(31 * 60_000);
  expect(await buy()).toMatchObject(BOUGHT);
  expect(buyer.keysSent().size).toBe(2);
});

test('an order that the service no longer knows holds its plan back for half an hour at most', async () => {
  await buy();
  buyer.shop.forget(FIRST_ORDER);
  expect(await buy()).toMatchObject(BLOCKED);
  await jest.advanceTimersByTimeAsync(31 * 60_000);
  // A 404 with a web page for a body is not taken as the service's word that the order is gone, so
  // the plan stays blocked for one more tap even though the half hour is over.
  buyer.faults.set(`GET /api/v1/payment-orders/${FIRST_ORDER}`, { status: 404, body: '<html>', times: 1 });
  expect(await buy()).toMatchObject(BLOCKED);
  expect(await buy()).toMatchObject({ order: { orderId: FIRST_ORDER + 1 } });
});

test('an attempt in doubt is sent again only on the word of the service, and three times at most', async () => {
  // Without `times` the fault stays, so each create in this test fails and the attempt remains in
  // doubt.
  buyer.faults.set(CREATE, BUSY);
  await buy();
  // A lookup that fails itself proves nothing about the order, so neither tap may lead to another
  // create.
  for (const [fault, result] of [[BUSY, BLOCKED], [{ transport: 'drop' }, uncertain('NETWORK_ERROR')]] as const) {
    buyer.faults.set(BY_ATTEMPT, { ...fault, times: 1 });
    expect(await buy()).toMatchObject(result);
  }
  expect(buyer.calls()).toBe('create attempt attempt');
  // Each of these taps learns that no order exists and sends the attempt again. The fourth still
  // looks it up, but the three re-sends are spent and it stops there.
  for (let tap = 0; tap < 3; tap++) await buy();
  expect(await buy()).toMatchObject(BLOCKED);
  expect(buyer.calls()).toBe('attempt create attempt create attempt create attempt');
});

test('an attempt in doubt holds other products back for half an hour', async () => {
  strike(BUSY);
  await buy();
  await jest.advanceTimersByTimeAsync(29 * 60_000);
  expect(await buy('YEARLY')).toMatchObject(BLOCKED);
  // The other product is turned away from the stored record alone; the service is not asked.
  expect(buyer.calls()).toBe('create');
  // This makes 30 minutes in all, and at that age the record is no longer fresh.
  await jest.advanceTimersByTimeAsync(60_000);
  expect(await buy('YEARLY')).toMatchObject(BOUGHT);
  expect(buyer.keysSent().size).toBe(2);
});

test.each<[string, Fault, number]>([
  ['never left', { transport: 'drop' }, 31],
  ['stayed in doubt', BUSY, 29],
])('a purchase that %s gets a new half hour when the member sends it again', async (_, fault, minutes) => {
  // The second fault lets the service make the order and then hides it behind a 503, so an order
  // exists that the phone does not know of.
  strike(fault, { ...BUSY, after: true });
  await buy();
  await jest.advanceTimersByTimeAsync(minutes * 60_000);
  expect(await buy()).toMatchObject({ kind: 'unknown' });
  // In the second row this is minute 31 since the first try but minute 2 since the re-send. YEARLY
  // is still blocked because sending again renews savedAt; with the old time the recovery would
  // drop the attempt and lose the order.
  await jest.advanceTimersByTimeAsync(2 * 60_000);
  expect(await buy('YEARLY')).toMatchObject(BLOCKED);
  expect(await settle(recoverPending())).toMatchObject({ order: { orderId: FIRST_ORDER } });
  expect(await buy()).toMatchObject(BOUGHT);
  expect(buyer.keysSent().size).toBe(1);
});

test('two taps make one order; once that is over, the next makes a new one', async () => {
  const taps = await settle(Promise.all([submitOrder(draftOf()), submitOrder(draftOf())]));
  expect(taps).toMatchObject([BOUGHT, BOUGHT]);
  // The second tap waits for the first, finds its order in the record and fetches it instead of
  // creating another.
  expect(buyer.calls()).toBe('create order');
  buyer.shop.move(FIRST_ORDER, 'failed');
  // The first tap after the failure reports the failed order and thereby closes the attempt; a new
  // order takes one more tap.
  expect(await buy()).toMatchObject({ order: { paymentStatus: 'PAYMENT_FAILED' } });
  expect(await buy()).toMatchObject({ order: { orderId: FIRST_ORDER + 1 } });
});

// An error that names the order is followed by a lookup by id, otherwise by attempt. Both find the
// order, but one that has already failed leaves no record behind.
test.each([
  [true, 'open', 'create order', FIRST_ORDER],
  [false, 'open', 'create attempt', FIRST_ORDER],
  [true, 'failed', 'create order', null],
] as const)("a provider's error (names it: %s) leads to the %s order it left", async (namesOrder, leaves, calls, kept) => {
  buyer.shop.failNextCreate({ errorCode: 'PAYMENT_PROVIDER_REJECTED', providerErrorCode: '131', leaves, namesOrder });
  expect(await buy()).toMatchObject({ ...uncertain('PAYMENT_PROVIDER_REJECTED'), original: { orderId: FIRST_ORDER } });
  expect(buyer.calls()).toBe(calls);
  const record = { orderId: kept, lastCode: 'PAYMENT_PROVIDER_REJECTED' };
  expect(buyer.record('pending')).toEqual(kept && expect.objectContaining(record));
});

test('nothing is sent or stored for a member who signs in half way', async () => {
  strike(SILENCE);
  const taps = Promise.all([submitOrder(draftOf()), submitOrder(draftOf())]);
  // One second in, the first request is still unanswered and the second tap is waiting its turn.
  await jest.advanceTimersByTimeAsync(1000);
  await settle(buyer.changeMember());
  // The first tap may have made an order, so its end is uncertain and it is not repeated after the
  // time-out. The second had sent nothing, so its end is certain.
  expect(await settle(taps)).toMatchObject([uncertain('ACCOUNT_CHANGED'), certain('ACCOUNT_CHANGED')]);
  expect(buyer.calls()).toBe('create');
  expect([...stored.keys()].filter((key) => key.includes('pending'))).toEqual([buyer.keys.pending]);
  // The first member's doubt is not his.
  expect(await buy('YEARLY')).toMatchObject(BOUGHT);
  // The first member's record is still in doubt after the other's purchase, since records are kept
  // per member.
  expect(buyer.record('pending')).toMatchObject(IN_DOUBT);
});

test("a request is not repeated with another member's token", async () => {
  strike({ status: 401, delayMs: 5000 });
  const tap = submitOrder(draftOf());
  // The member changes four seconds before the 401 arrives, so a repeat would run under the wrong
  // account.
  await jest.advanceTimersByTimeAsync(1000);
  await settle(buyer.changeMember());
  expect(await settle(tap)).toMatchObject(certain('ACCOUNT_CHANGED'));
  expect([buyer.shop.orders(), buyer.record('pending')]).toMatchObject([[], { mayHaveLanded: false }]);
});

test('a purchase, new or repeated, is not hidden from the recovery by an order tracked before', async () => {
  // The first round makes a new order, the second meets the one already made; both must drop the
  // tracked order 7.
  for (let tap = 0; tap < 2; tap++) {
    await saveTracked(7);
    await buy();
    expect(buyer.record('tracked')).toBeNull();
  }
});

test('a refusal moves the payment switch', async () => {
  buyer.shop.config.purchaseEnabled = false;
  await buy();
  expect(paymentSwitch()).toBe('off');
});

test('a phone that cannot store anything still buys', async () => {
  // Loading and saving the record swallow storage errors, so the purchase goes on without one.
  failing.add('get').add('set').add('remove');
  expect(await buy()).toMatchObject(BOUGHT);
});
