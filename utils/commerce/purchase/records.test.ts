/*
 * Checks how the stored record of a purchase attempt is merged, cleared, replaced when damaged and
 * kept apart by member, and also when a checkout lapses and that the submit lock outlives a
 * failure. Each test starts with a new buyer under fake timers. Calls without a tag work on the
 * record of the signed-in member, while an explicit null stands for work begun without one.
 */
import { draftOf, enterShop, type Buyer } from '@/tests/fixtures/buyer';
import { makeJwt } from '@/tests/fixtures/jwt';
import { stored } from '@/tests/platform/key-value';
import { tokenManager } from '@/utils/credentials/token-manager';
import { withSubmitLock } from './lock';
import { checkoutLapsed, clearPending, loadPending, savePending, type PendingOrder } from './pending';

let buyer: Buyer;
beforeEach(async () => {
  jest.useFakeTimers();
  buyer = await enterShop();
});
afterEach(() => jest.useRealTimers());

const ATTEMPT: PendingOrder = { idempotencyKey: 'one', draft: draftOf(), orderId: null, savedAt: 0, mayHaveLanded: true };
const NEXT = { ...ATTEMPT, idempotencyKey: 'two' };

test('an attempt keeps its order and its spent tries; the next attempt inherits neither', async () => {
  // The second save has the same key, so order 9 and the higher count 2 survive its null and its
  // 1, and only the code is new. The save with key "two" replaces the whole record.
  await savePending({ ...ATTEMPT, orderId: 9, autoTries: 2 });
  await savePending({ ...ATTEMPT, autoTries: 1, lastCode: 'ODD' });
  expect(await loadPending()).toEqual({ ...ATTEMPT, orderId: 9, autoTries: 2, lastCode: 'ODD' });
  await savePending(NEXT);
  expect(await loadPending()).toEqual(NEXT);
});

test('clearing an old order never takes an attempt that is saved at that moment', async () => {
  await savePending({ ...ATTEMPT, orderId: 9 });
  // The clear names order 9, and the new attempt has no order yet, so the clear must not match it.
  await Promise.all([savePending(NEXT), clearPending(9)]);
  expect(await loadPending()).toEqual(NEXT);
});

test.each(['{"idem', '[]', '{"idempotencyKey":"one","draft":null}', '{"idempotencyKey":1,"draft":{}}'])(
  '%s is no record, and is written over',
  async (text) => {
    stored.set(buyer.keys.pending, text);
    expect(await loadPending()).toBeNull();
    await savePending(ATTEMPT);
    expect(await loadPending()).toEqual(ATTEMPT);
  },
);

test("work that began without a member's tag never reaches the records of one who has it", async () => {
  await savePending(ATTEMPT);
  await savePending(NEXT, null);
  await clearPending(undefined, null);
  expect([await loadPending(null), await loadPending()]).toEqual([null, ATTEMPT]);
  await tokenManager.setMemberToken(makeJwt({ memberAccountId: String(buyer.member.id) }));
  expect(await loadPending()).toBeNull();
});

test('a checkout without times of its own lapses after two minutes, a plan order never', () => {
  const checkout = { ...ATTEMPT, checkoutId: 'c', previewExpiresAt: 'soon' };
  // "soon" is no time, so the limit counts from savedAt, which is 0: at 120,000 ms the checkout
  // still stands, one millisecond later it has lapsed.
  const lapses = [checkoutLapsed(checkout, 120_000), checkoutLapsed(checkout, 120_001), checkoutLapsed(ATTEMPT, 120_001)];
  expect(lapses).toEqual([false, true, false]);
});

test('work that fails under the lock does not hold up the next', async () => {
  const failed = withSubmitLock('m1', 'submit', () => Promise.reject(new Error('broken')));
  const next = withSubmitLock('m1', 'submit', () => Promise.resolve('done'));
  await expect(failed).rejects.toThrow('broken');
  expect(await next).toBe('done');
});
