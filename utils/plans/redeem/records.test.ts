/*
 * Feeds fetchRedeemRecords made-up answers on the member lane and checks the total that is left,
 * where that figure came from and which end comes first. The member call itself is mocked, while
 * the reading and adding up of records run for real.
 */
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { fetchRedeemRecords } from '.';

jest.mock('@/utils/brand', () => ({ BRAND_FEATURES: { memberAuthEnabled: true } }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/utils/member-auth-retry', () => ({ callWithMemberAuth: jest.fn() }));

const inHours = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString();
/**
 * A has 700 MB left, B 500 and E 10, which makes the 1210 below; an end that cannot be read does
 * not close E. C is over by its status, D by its time, and null reads as a record of 0 MB. B ends
 * first.
 */
const RECORDS = [
  { promoCode: 'A', grantedMb: 1000, usedMb: 300, validUntil: inHours(9), status: 'active' },
  { promoCode: 'B', grantedMb: '500', usedMb: null, validUntil: inHours(5) },
  { promoCode: 'C', grantedMb: 700, validUntil: inHours(1), status: 'depleted' },
  { promoCode: 'D', grantedMb: 700, validUntil: inHours(-1) },
  { promoCode: 'E', grantedMb: 10, validUntil: 'some day' },
  null,
];

const serve = (data: unknown, ok = true) =>
  jest.mocked(callWithMemberAuth).mockResolvedValue({ ok, httpStatus: 200, data, errorCode: null, code: 0, msg: '' });

test.each([
  [undefined, 1210, 'local'],
  [300, 300, 'bo'],
  [-5, 0, 'bo'],
  [' 300 ', 300, 'bo-coerced'],
  ['abc', 1210, 'bo-unparsable'],
  ['', 1210, 'bo-unparsable'],
  [false, 1210, 'bo-unparsable'],
  [{}, 1210, 'bo-unparsable'],
])('the service tells of %j MB: %d are left (%s)', async (remainingMb, totalRemainingMb, remainingFrom) => {
  serve({ records: RECORDS, remainingMb });
  expect(await fetchRedeemRecords()).toMatchObject({
    ok: true,
    totalRemainingMb,
    remainingFrom,
    nextExpiresAt: RECORDS[1]?.validUntil,
  });
});

test.each([[{ records: 'none' }, true], [{ records: [] }, false], [null, true]])('the answer %j is none', async (data, ok) => {
  serve(data, ok);
  expect(await fetchRedeemRecords()).toEqual({ ok: false, records: [], totalRemainingMb: 0, nextExpiresAt: null });
});
