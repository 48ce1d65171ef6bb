/*
 * Runs traffic-reset checkouts against a simulated shop with faults set on its calls, and compares
 * the answer, the requests made and the stored records. Time is fake, so previews and parked
 * attempts age only when a test moves the clock. Reading buyer.calls() gives the calls since the
 * last reading, which is why later expectations list just the new ones.
 */
import { BY_ATTEMPT, CREATE, draftOf, enterShop, FIRST_ORDER, settle, type Buyer } from '@/tests/fixtures/buyer';
import type { Fault } from '@/tools/service/faults';
import { paymentSwitch } from '@/utils/commerce/payment-switch';
import { previewPurchase, readPreview, submitCheckout, submitOrder } from '.';

let buyer: Buyer;
beforeEach(async () => {
  jest.useFakeTimers();
  buyer = await enterShop();
});
afterEach(() => jest.useRealTimers());

/**
 * Takes a new preview on each call, so two calls are two checkouts with two keys and not a retry
 * of one.
 */
const buyReset = async () => settle(submitCheckout(await buyer.previewReset()));

/**
 * Without "times" the fault lasts until it is cleared; with times: 1 it hits the first request
 * only.
 */
const BUSY: Fault = { status: 503 };
const BOUGHT = { kind: 'ok', order: { orderId: FIRST_ORDER } };
const BLOCKED = { kind: 'error', code: 'PENDING_UNCERTAIN', uncertain: true };
const KNOWN = { orderId: FIRST_ORDER };
const IN_DOUBT = { orderId: null, mayHaveLanded: true };
const NOT_MADE = { orderId: null, mayHaveLanded: false };
/**
 * The rows below add an id of 0 or 2.5. Neither passes for an order id, so the refusal counts as
 * naming none and the doubt stays.
 */
const EXISTS: Fault = { refuse: 'QUOTA_RESET_PAYMENT_PENDING' };

// Each row gives the fault, the calls expected, the answer and the pending record, where null
// means it was cleared. For one 503 before the work: the create fails, the lookup finds nothing,
// and a second create buys. With no network there is no lookup, since the request never arrived.
test.each<[string, Fault, string, object, object | null]>([
  ['a time-out after the work', { transport: 'stall', after: true, times: 1 }, 'create attempt', BOUGHT, KNOWN],
  ['a 5xx before the work', { ...BUSY, times: 1 }, 'create attempt create', BOUGHT, KNOWN],
  ['nothing but 5xx', BUSY, 'create attempt create attempt', { kind: 'unknown', cause: 'server' }, IN_DOUBT],
  ['no network', { transport: 'drop' }, 'create', { uncertain: false }, { mayHaveLanded: false }],
  ['a body that breaks off', { flow: 'broken' }, 'create attempt', { kind: 'existing', ...KNOWN }, null],
  [
    'a definitive refusal',
    { refuse: 'POLICY_TRANSITION_REQUIRED' },
    'create attempt',
    { uncertain: false },
    { mayHaveLanded: false, lastCode: 'POLICY_TRANSITION_REQUIRED' },
  ],
  ['a stale preview', { refuse: 'CHECKOUT_STALE' }, 'create attempt', { uncertain: false }, NOT_MADE],
  ['a quota that is not used up', { refuse: 'QUOTA_NOT_EXHAUSTED' }, 'create attempt', { uncertain: false }, NOT_MADE],
  ['any other refusal', { refuse: 'ODD' }, 'create attempt', { uncertain: false }, NOT_MADE],
  ['an order not named', { refuse: 'CHECKOUT_ALREADY_SUBMITTED' }, 'create attempt', { uncertain: true }, IN_DOUBT],
  ['an order named 0', { ...EXISTS, data: { orderId: 0 } }, 'create attempt', { uncertain: true }, IN_DOUBT],
  ['an order named 2.5', { ...EXISTS, data: { orderId: 2.5 } }, 'create attempt', { uncertain: true }, IN_DOUBT],
])('after %s the answer and the record say what may exist', async (_, fault, calls, result, record) => {
  buyer.faults.set(CREATE, fault);
  expect(await buyReset()).toMatchObject(result);
  expect(buyer.calls()).toBe(calls);
  // Rows with two creates must still send one key, which ties both requests to the same attempt.
  expect(buyer.keysSent().size).toBe(1);
  expect(buyer.record('pending')).toEqual(record && expect.objectContaining(record));
  // An order that the service reports as existing moves to the tracked record; in the other rows
  // that record stays empty and pending holds the facts.
  expect(buyer.record('tracked')).toEqual(record ? null : expect.objectContaining(KNOWN));
});

test('a refusal of the second request does not speak for the first', async () => {
  buyer.faults.set(CREATE, { refuse: 'PRODUCT_UNAVAILABLE' });
  // The fault set last is met first: request one gets the 503, request two the refusal.
  // PRODUCT_UNAVAILABLE alone would settle the matter, but the first request may still have
  // landed.
  buyer.faults.set(CREATE, { ...BUSY, times: 1 });
  expect(await buyReset()).toMatchObject({ code: 'PRODUCT_UNAVAILABLE', uncertain: true });
  expect(buyer.record('pending')).toMatchObject(IN_DOUBT);
});

test('a second reset leads to the order of the first', async () => {
  await buyReset();
  // The second attempt overwrites the record that named the first order, so the id has to come
  // back through the refusal.
  expect(await buyReset()).toEqual({ kind: 'existing', ...KNOWN, code: 'QUOTA_RESET_PAYMENT_PENDING' });
  expect([buyer.record('pending'), buyer.record('tracked')]).toMatchObject([null, KNOWN]);
});

test('a checkout is looked up when it is confirmed again, and not sent once its preview has run out', async () => {
  const preview = await buyer.previewReset();
  buyer.faults.set(CREATE, BUSY);
  // The lookup itself fails here, so nothing proves that the order is absent and no second create
  // follows.
  buyer.faults.set(BY_ATTEMPT, { transport: 'drop', times: 1 });
  await settle(submitCheckout(preview));
  expect(buyer.calls()).toBe('create attempt');
  await jest.advanceTimersByTimeAsync(9 * 60_000);
  await settle(submitCheckout(preview));
  // The repeated tap looks up first, finds nothing and sends; the 503 then leads to a lookup, the
  // second create and a last lookup.
  expect(buyer.calls()).toBe('attempt create attempt create attempt');
  await jest.advanceTimersByTimeAsync(60_000);
  expect(await settle(submitCheckout(preview))).toMatchObject(BLOCKED);
  expect(buyer.calls()).toBe('attempt');
});

test('checkouts in doubt make way for a new one, five at most, until the oldest is half an hour old', async () => {
  buyer.faults.set(CREATE, BUSY);
  await buyReset();
  await jest.advanceTimersByTimeAsync(10 * 60_000);
  // With the first checkout this makes six: five parked and the sixth pending. The next tap finds
  // no free place in the ledger.
  for (let tap = 0; tap < 5; tap++) await buyReset();
  const keys = [...buyer.keysSent()].map((idempotencyKey) => ({ idempotencyKey }));
  expect(await buyReset()).toMatchObject(BLOCKED);
  expect([buyer.record('ledger'), buyer.record('pending')]).toMatchObject([keys.slice(0, 5), keys[5]]);

  // The first checkout is now 30 minutes old and drops out, the others about 20. That frees one
  // place for the sixth, so the ledger then holds keys two to six.
  await jest.advanceTimersByTimeAsync(20 * 60_000);
  buyer.faults.clear();
  expect(await buyReset()).toMatchObject(BOUGHT);
  expect(buyer.record('ledger')).toMatchObject(keys.slice(1));
});

test('a reset that is refused because the plan has ended leaves the way free for the renewal', async () => {
  // This code is not in CHECKOUT_REJECT_CODES, so the record is at first kept as one that may have
  // landed. The plan order below shows that this doubt does not linger.
  buyer.faults.set(CREATE, { refuse: 'SUBSCRIPTION_EXPIRED', times: 1 });
  expect(await buyReset()).toMatchObject({ code: 'SUBSCRIPTION_EXPIRED', uncertain: false });
  expect(await settle(submitOrder(draftOf()))).toMatchObject(BOUGHT);
});

test('a plan order in doubt does not make way', async () => {
  buyer.faults.set(CREATE, { ...BUSY, times: 1 });
  await settle(submitOrder(draftOf()));
  expect(await buyReset()).toMatchObject(BLOCKED);
  // The one create is the plan order's own; the blocked checkout adds no request.
  expect(buyer.calls()).toBe('create');
});

test('a preview tells what a reset restores, or moves the payment switch', async () => {
  expect(await buyer.previewReset()).toMatchObject({
    input: draftOf('TRAFFIC_RESET'),
    amount: '12.00',
    quotaSnapshot: { version: 3, resetPolicy: { periodQuotaBytes: '150000000000' } },
  });
  buyer.shop.config.purchaseEnabled = false;
  expect(readPreview(await settle(previewPurchase(draftOf('TRAFFIC_RESET'))))).toBeNull();
  expect(paymentSwitch()).toBe('off');
});
