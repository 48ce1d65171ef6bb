import { BY_ATTEMPT, CREATE, draftOf, enterShop, FIRST_ORDER, settle, type Shop } from '@/tests/fixtures/buyer';
import { coldRecover, recoverPending, saveTracked, submitCheckout, submitOrder } from '.';

let shop: Shop;
beforeEach(async () => {
  jest.useFakeTimers();
  shop = await enterShop();
});
afterEach(() => jest.useRealTimers());

const MINUTE = 60_000;
const KEY = 'a-key-that-no-order-has';
const FOUND = { ok: true, order: { orderId: FIRST_ORDER } };
const failure = (code: string) => ({ ok: false, code });
const CONFLICT = failure('IDEMPOTENCY_CONFLICT');
const recover = (trigger?: string) => settle(recoverPending(trigger));

function plantDoubt(change: object = {}): void {
  const attempt = { idempotencyKey: KEY, draft: draftOf(), savedAt: Date.now() };
  shop.plant('pending', { ...attempt, orderId: null, mayHaveLanded: true, ...change });
}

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
  expect({ result: await recover(trigger) }).toMatchObject({ result });
  expect(shop.calls()).toBe(calls);
  expect([...shop.keysSent()]).toEqual(calls.includes('create') ? [KEY] : []);
});

test('it gives up after three tries, each counted before its request; a manual look still finds the order', async () => {
  const { idempotencyKey } = shop.store.add(shop.member);
  plantDoubt({ idempotencyKey });
  const counted: unknown[] = [];
  const when = () => counted.push(shop.record('pending')) > 0;
  shop.faults.set(BY_ATTEMPT, { refuse: 'SLOW_DOWN', status: 429, data: { retryAfter: 20 }, times: 3, when });
  for (let run = 0; run < 3; run++) expect(await recover()).toEqual({ ...failure('HTTP_429'), retryAfterSec: 20 });
  expect(counted).toMatchObject([{ autoTries: 1 }, { autoTries: 2 }, { autoTries: 3 }]);
  expect(await recover()).toEqual(failure('RECOVER_CAP'));
  expect(await recover('manual')).toMatchObject(FOUND);
  expect(shop.record('pending')).toMatchObject({ orderId: FIRST_ORDER, autoTries: 3 });
});

test("a second sending that ends in a provider's error still leads to its order", async () => {
  plantDoubt();
  shop.store.failNextCreate({ errorCode: 'PAYMENT_CREATE_UNKNOWN', namesOrder: false });
  expect(await recover()).toMatchObject(FOUND);
});

test.each([
  [9, 'attempt create order'],
  [11, 'attempt'],
])('a checkout in doubt, %d minutes after a preview of ten, takes: %s', async (minutes, calls) => {
  shop.faults.set(CREATE, { status: 503, times: 2 });
  await settle(submitCheckout(await shop.previewReset()));
  shop.calls();
  await jest.advanceTimersByTimeAsync(minutes * MINUTE);
  await recover();
  expect(shop.calls()).toBe(calls);
  expect(shop.keysSent().size).toBe(1);
});

test('after half an hour only a record that names its order is still followed', async () => {
  const { orderId } = shop.store.add(shop.member, { stage: 'paid' });
  const savedAt = Date.now() - 31 * MINUTE;
  shop.plant('tracked', { orderId, savedAt });
  shop.plant('ledger', [{ checkoutId: 'c', idempotencyKey: KEY, savedAt }]);
  plantDoubt({ savedAt });
  expect(await recover()).toBeNull();
  expect(shop.calls()).toBe('');
  expect([shop.record('tracked'), shop.record('ledger'), shop.record('pending')]).toEqual([null, null, null]);
  plantDoubt({ savedAt, orderId });
  expect(await recover()).toMatchObject(FOUND);
});

test('the tracked order comes first, and one that failed makes way for the next record', async () => {
  await settle(submitOrder(draftOf()));
  const { orderId } = shop.store.add(shop.member);
  await saveTracked(orderId);
  expect(await recover()).toMatchObject({ order: { orderId } });
  shop.store.move(orderId, 'failed');
  expect(await recover()).toMatchObject(FOUND);
  expect(shop.record('tracked')).toBeNull();
});

test('the sweep stops at "too many requests", and at the first parked attempt that made an order', async () => {
  const parked = (idempotencyKey: string) => ({ checkoutId: 'c', idempotencyKey, savedAt: Date.now() });
  const [before, made, after] = [KEY, shop.store.add(shop.member).idempotencyKey, `${KEY}-either`].map(parked);
  shop.plant('ledger', [{ idempotencyKey: 7 }, before, made, after]);
  shop.faults.set(BY_ATTEMPT, { status: 429, times: 1 });
  expect(await recover()).toBeNull();
  expect(shop.calls()).toBe('attempt');
  expect(await recover()).toMatchObject(FOUND);
  expect(shop.calls()).toBe('attempt attempt order');
  expect([shop.record('ledger'), shop.record('tracked')]).toMatchObject([[before, after], { orderId: FIRST_ORDER }]);
});

test.each([
  ['open', { action: 'orders' }],
  ['paid', { action: 'orders' }],
  ['applied', { action: 'toast', productId: 'MONTHLY' }],
  ['expired', { action: 'none' }],
] as const)("at the app's start an order that is %s leads to %j", async (stage, action) => {
  await settle(submitOrder(draftOf()));
  shop.store.move(FIRST_ORDER, stage);
  expect(await settle(coldRecover())).toEqual(action);
});

test("a screen joins the run of the app's start, and takes the result from it", async () => {
  plantDoubt();
  expect(await settle(Promise.all([coldRecover(), recoverPending()]))).toMatchObject([{ action: 'none' }, FOUND]);
  expect(shop.calls()).toBe('attempt create order');
  expect(await settle(coldRecover())).toEqual({ action: 'orders' });
});

test('another member neither joins a run, nor waits for it, nor gets its order', async () => {
  plantDoubt();
  shop.faults.set(BY_ATTEMPT, { delayMs: 5000 });
  const first = recoverPending();
  await jest.advanceTimersByTimeAsync(1000);
  await settle(shop.changeMember());
  expect(await settle(Promise.race([first, recoverPending()]))).toBeNull();
  expect(await settle(first)).toEqual(failure('ACCOUNT_CHANGED'));
  expect(shop.store.orders()).toEqual([]);
});

test('a tap that waits while the recovery finds its order paid makes no second order', async () => {
  await settle(submitOrder(draftOf()));
  shop.store.pay(FIRST_ORDER);
  shop.faults.set(`/api/v1/payment-orders/${FIRST_ORDER}`, { delayMs: 5000, times: 1 });
  const recovery = coldRecover();
  await jest.advanceTimersByTimeAsync(1000);
  expect(await settle(submitOrder(draftOf()))).toMatchObject({ order: { orderId: FIRST_ORDER, paymentStatus: 'PAID' } });
  expect(await recovery).toMatchObject({ action: 'toast' });
  expect(shop.store.orders()).toHaveLength(1);
});

test("a success that arrives after another's sign-in is not told to him, and its record stays", async () => {
  await settle(submitCheckout(await shop.previewReset()));
  shop.store.pay(FIRST_ORDER);
  shop.faults.set(`/api/v1/payment-orders/${FIRST_ORDER}`, { delayMs: 5000, after: true });
  const recovery = recoverPending();
  await jest.advanceTimersByTimeAsync(1000);
  await settle(shop.changeMember());
  expect(await settle(recovery)).toEqual(failure('ACCOUNT_CHANGED'));
  expect(shop.record('pending')).toMatchObject({ orderId: FIRST_ORDER });
});
