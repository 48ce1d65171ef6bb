/*
 * Checks the quota rules as plain functions on made-up usage replies. Replies go through
 * quotaView, and its view feeds the entitlement decision, while the two teardown rules get their
 * readings and epochs directly. Only the logger is mocked, so that the last test can read what was
 * noted.
 */
import { logApp } from '@/utils/logger';
import type { MemberSubscription } from '@/utils/plans/subscription';
import {
  decideMemberEntitlementGain,
  deriveKeloQuotaTeardown,
  formatQuotaBytes,
  logUsageIncrease,
  quotaView,
  shouldTeardownPeriodQuota,
} from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

// Up to six digits read as less than 1 MB, up to nine as MB, and longer ones as GB. Tenths are
// cut, not rounded: 150999999999 splits into 150 and 999999999, whose first digit gives 150.9. The
// 30-digit row would lose digits as a number, and the number 5 is refused because only text is
// accepted.
test.each([
  ['0', '0 GB'],
  ['999999', '<1 MB'],
  ['1000000', '1 MB'],
  ['999999999', '999 MB'],
  ['1000000000', '1 GB'],
  ['1550000000', '1.5 GB'],
  ['150999999999', '150.9 GB'],
  ['123456789012345678901234567890', '123456789012345678901.2 GB'],
  ['12a', null],
  ['', null],
  [5, null],
])('%j bytes read %j', (bytes, text) => {
  expect(formatQuotaBytes(bytes)).toBe(text);
});

const PERIOD = 'ACCOUNT_PERIOD_QUOTA_V1';
/**
 * quotaView looks at the status alone; the other fields just complete the type.
 */
const subscription = (status: string | null): MemberSubscription => ({
  status,
  validUntil: null,
  subscriptionVersion: null,
  paidVpnAccessEnabled: false,
});

// The last column is [exhausted, expired]. Partial data can still show a plan as used up,
// unavailable data cannot. The expiry reason counts under a period policy only, whereas an EXPIRED
// subscription counts without any usage.
test.each([
  ['a running plan', { quotaPolicy: PERIOD, availableBytes: '0', dataStatus: 'PARTIAL' }, 'ACTIVE', [true, false]],
  ['data that failed', { quotaPolicy: PERIOD, availableBytes: '0', dataStatus: 'UNAVAILABLE' }, 'ACTIVE', [false, false]],
  ['no subscription known', { quotaPolicy: PERIOD, availableBytes: '0' }, null, [false, false]],
  ['another policy', { quotaPolicy: 'RECORD_NO_DEBIT', availableBytes: '0' }, 'ACTIVE', [false, false]],
  ['an expired plan', { quotaPolicy: PERIOD, resetEligibility: { reason: 'SUBSCRIPTION_EXPIRED' } }, 'ACTIVE', [false, true]],
  [
    'that reason under another policy',
    { quotaPolicy: 'RECORD_NO_DEBIT', resetEligibility: { reason: 'SUBSCRIPTION_EXPIRED' } },
    'ACTIVE',
    [false, false],
  ],
  ['no usage, but an expired plan', null, 'EXPIRED', [false, true]],
])('%s: exhausted and expired are as they should be', (_, usage, status, expected) => {
  const { exhausted, expired } = quotaView(usage, subscription(status));
  expect([exhausted, expired]).toEqual(expected);
});

test('amounts of nothing are not shown, and only a running period plan can be refilled', () => {
  const usage = { baseQuotaBytes: '0', resetEligibility: { eligible: true }, resetCount: '3' };
  expect(quotaView({ ...usage, quotaPolicy: PERIOD })).toMatchObject({ quotaAmount: null, resetEligible: true, resetCount: null });
  // Without a period policy, the reply's own eligible flag is not enough.
  expect(quotaView(usage)).toMatchObject({ resetEligible: false });
});

// Each row changes one field of an input that would otherwise end in a teardown, so each reason is
// seen to stop it by itself. In the stale row the reading is of epoch 4 and the connection of
// epoch 5.
test.each([
  [{ paidVpnAccess: true }, 'paid-access'],
  [{ freeTraffic: null }, 'not-loaded'],
  [{ currentEpoch: 5 }, 'stale-reading'],
  [{ freeTraffic: { remainingMb: 1, nextExpiresAt: null, epoch: 4 } }, 'has-quota'],
  [{ isVpnConnected: false }, 'not-connected'],
  [{}, 'exhausted'],
])('free traffic with %j: %s', (change, reason) => {
  const freeTraffic = { remainingMb: 0, nextExpiresAt: null, epoch: 4 };
  const input = { promoCodeBrand: true, isVpnConnected: true, freeTraffic, currentEpoch: 4, paidVpnAccess: false };
  const verdict = deriveKeloQuotaTeardown({ ...input, ...change });
  expect([verdict.teardown, verdict.reason]).toEqual([reason === 'exhausted', reason]);
});

test.each([[null, false], [3, false], [4, true]])('a period reading of epoch %j ends connection 4: %s', (readingEpoch, ends) => {
  const input = { isVpnConnected: true, periodExhausted: true, currentEpoch: 4 };
  expect(shouldTeardownPeriodQuota({ ...input, readingEpoch })).toBe(ends);
});

test('only a change from nothing to something is a gain, and doubt changes nothing', () => {
  // The same status goes into the view and into the decision, as both look at it.
  const look = (previous: boolean | null, status: string | null, usage: object) =>
    decideMemberEntitlementGain(previous, status, quotaView(usage, subscription(status)), null);
  const some = { quotaPolicy: PERIOD, availableBytes: '10' };
  expect(look(null, 'ACTIVE', some)).toMatchObject({ next: true, gain: false });
  expect(look(false, 'ACTIVE', some)).toMatchObject({ next: true, gain: true });
  expect(look(true, 'EXPIRED', some)).toMatchObject({ next: false, gain: false });
  // Nothing is known here, so now is null and the earlier false is kept for the next look.
  expect(look(false, null, {})).toEqual({ next: false, gain: false, now: null });
});

test('more traffic than before is noted, compared as numbers', () => {
  const holder = { lastAvailableBytes: null };
  // The 9 has nothing before it. 10 is more than 9, though plain text order says otherwise; 2 is
  // less, and null leaves that 2 in place. The last two differ only in a 25th digit, which a
  // number could not hold.
  for (const bytes of ['9', '10', '2', null, '1000000000000000000000001', '1000000000000000000000002']) {
    logUsageIncrease(holder, bytes, 'refresh');
  }
  const noted = jest.mocked(logApp).mock.calls.map(([, , data]) => (data as { after: string }).after);
  expect(noted).toEqual(['10', '1000000000000000000000001', '1000000000000000000000002']);
});
