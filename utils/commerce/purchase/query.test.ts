/*
 * Checks how a query turns the service's report on an order into success, over or still open, and
 * what it sets off. A finished order clears the stored records that belong to it, and a plan that
 * arrives raises signals for the rest of the app. The tables alter single fields of an applied
 * order, or break the reply, to pin down which facts decide.
 */
import { draftOf, enterShop, FIRST_ORDER, settle, type Buyer } from '@/tests/fixtures/buyer';
import type { Fault } from '@/tools/service/faults';
import { consumeMemberEntitlementChanged } from '@/utils/member-api';
import { takeMemberReticket } from '@/utils/member-connection/reticket';
import { queryOrder, saveTracked, submitOrder } from '.';

let buyer: Buyer;
beforeEach(async () => {
  jest.useFakeTimers();
  buyer = await enterShop();
});
afterEach(() => jest.useRealTimers());

const query = (orderId = FIRST_ORDER) => settle(queryOrder(orderId, 'poll'));
/**
 * Reading takes the signals away, so a second reading shows just what has happened since the
 * first.
 */
const told = () => [consumeMemberEntitlementChanged(), takeMemberReticket()];
const records = () => [buyer.record('pending'), buyer.record('tracked')];

test("a plan is the member's once his subscription shows it, and only then is the order forgotten", async () => {
  await settle(submitOrder(draftOf()));
  await saveTracked(FIRST_ORDER);
  buyer.shop.pay(FIRST_ORDER);
  // The fault covers the first two queries. Without the subscription memberVer is null, and a paid
  // and applied plan does not yet count as success.
  buyer.faults.set('GET /api/v1/me/subscription', { status: 503, times: 2 });
  expect(await query()).toMatchObject({ ok: true, memberVer: null, success: false, terminal: false });
  // The service has given him the plan, so nobody may tell him any more to buy one.
  expect(told()).toEqual([true, null]);
  await query();
  // The second query finds nothing new, so it must not raise the signal again.
  expect(told()).toEqual([false, null]);
  expect(records()).not.toContain(null);

  expect(await query()).toMatchObject({ success: true, terminal: true });
  expect(told()).toEqual([true, 'purchase']);
  expect(records()).toEqual([null, null]);
});

test('an order that is over does not take the records of another with it', async () => {
  await settle(submitOrder(draftOf()));
  await saveTracked(FIRST_ORDER);
  // This order has failed and is over, but the records hold FIRST_ORDER, and clearing goes by
  // order id.
  expect(await query(buyer.shop.add(buyer.member, { stage: 'failed' }).orderId)).toMatchObject({ terminal: true });
  expect(records()).not.toContain(null);
});

/**
 * Used for both deadline and server time in one row: an order expires at the very instant of its
 * deadline, not after it.
 */
const EARLY = '2026-01-01T00:00:00Z';

// Plans and resets read silence differently: a missing providerConfirmedAt passes for a plan but
// keeps a reset open, and so does a null dataStatus. A grantStatus of false is kept as the text
// "false", so it does not pass for silence. A grantId of 0 is a real id. QUOTA_ALREADY_RESET ends
// a reset but not a plan, and the deadline is ignored once the status is VERIFYING.
test.each<[string, Record<string, unknown>, 'success' | 'over' | 'open']>([
  ['MONTHLY', { grantStatus: undefined, providerConfirmedAt: undefined, appliedAt: undefined }, 'success'],
  ['MONTHLY', { dataStatus: undefined }, 'success'],
  ['MONTHLY', { dataStatus: null, grantId: 0 }, 'success'],
  ['MONTHLY', { grantStatus: null }, 'open'],
  ['MONTHLY', { grantStatus: false }, 'open'],
  ['MONTHLY', { providerConfirmedAt: null }, 'open'],
  ['MONTHLY', { appliedAt: null }, 'open'],
  ['MONTHLY', { dataStatus: 'PARTIAL' }, 'open'],
  ['MONTHLY', { grantId: undefined }, 'open'],
  ['MONTHLY', { appliedSubscriptionVersion: null }, 'open'],
  ['MONTHLY', { appliedSubscriptionVersion: 99 }, 'open'],
  ['MONTHLY', { entitlementStatus: 'FAILED', nonApplicationReason: 'QUOTA_ALREADY_RESET' }, 'open'],
  ['MONTHLY', { paymentStatus: 'OPEN_UNPAID', expiresAt: EARLY, serverTime: EARLY }, 'over'],
  ['MONTHLY', { paymentStatus: 'OPEN_UNPAID', expiresAt: 'soon' }, 'open'],
  ['MONTHLY', { paymentStatus: 'VERIFYING', expiresAt: EARLY }, 'open'],
  ['TRAFFIC_RESET', {}, 'success'],
  ['TRAFFIC_RESET', { dataStatus: null }, 'open'],
  ['TRAFFIC_RESET', { providerConfirmedAt: undefined }, 'open'],
  ['TRAFFIC_RESET', { quotaResetGenerationId: null }, 'open'],
  ['TRAFFIC_RESET', { quotaAppliedAt: null, nonApplicationReason: 'LATER' }, 'open'],
  ['TRAFFIC_RESET', { quotaAppliedAt: null, nonApplicationReason: 'QUOTA_ALREADY_RESET' }, 'over'],
])('an applied %s that says %p counts as %s', async (productId, says, verdict) => {
  buyer.service.state.memberships.useUpQuota(buyer.member);
  buyer.shop.add(buyer.member, { productId, stage: 'applied' }).says = says;
  // Success is terminal as well, so `terminal` is false just for the open rows.
  expect(await query()).toMatchObject({ success: verdict === 'success', terminal: verdict !== 'open' });
});

// With a 503 the status becomes the code and the word DOWN is dropped, while a 403 passes on its
// message. A reply that breaks off or holds no valid order id gives UNKNOWN, since no order can be
// read from it.
test.each<[Fault, object]>([
  [{ refuse: 'DOWN', status: 503 }, { code: 'HTTP_503' }],
  [{ status: 429, headers: { 'retry-after': '7' } }, { code: 'HTTP_429', retryAfterSec: 7 }],
  [{ status: 403, body: { code: 403, msg: 'NOT_YOURS' } }, { code: 'NOT_YOURS' }],
  [{ transport: 'drop' }, { code: 'NETWORK_ERROR' }],
  [{ flow: 'broken' }, { code: 'UNKNOWN' }],
  [{ body: { code: 0, data: { orderId: 'x' } } }, { code: 'UNKNOWN' }],
])('a query that meets %j fails with %j', async (fault, failure) => {
  buyer.faults.set(`GET /api/v1/payment-orders/${FIRST_ORDER}`, fault);
  expect(await query()).toEqual({ ok: false, ...failure });
});
