/*
 * Drives both promo code screens through their real flows against a fake service, with the clock
 * held at NOW. The tests of the input flow count the requests that arrive and read the store,
 * those of the records go through redeemRecordsView. Faults set on the buyer stand for refusals
 * and lost replies. Promises settle only when a test moves the fake timers on, which lets it look
 * at the state in between.
 */
import { enterShop, settle, type Buyer } from '@/tests/fixtures/buyer';
import { spyRouter } from '@/tests/fixtures/router';
import { stored } from '@/tests/platform/key-value';
import { systemClock } from '@/utils/common/clock';
import { writeBalanceCache } from '@/utils/plans/balance-cache';
import { fetchRedeemRecords, type RedeemRecord } from '@/utils/plans/redeem';
import { createRedeemInputFlow, createRedeemRecordsFlow, redeemRecordsView } from '.';

const REDEEM = 'POST /api/v1/member/redeem';
const RECORDS = 'GET /api/v1/member/redeem/records';
/**
 * Months count from zero, so this is 7 March 2026, 09:05 local time.
 */
const NOW = new Date(2026, 2, 7, 9, 5).getTime();

const router = spyRouter();
const ground = { clock: systemClock, router };
const inHours = (hours: number) => new Date(NOW + hours * 3_600_000).toISOString();
let buyer: Buyer;

beforeEach(async () => {
  jest.useFakeTimers({ now: NOW });
  buyer = await enterShop();
});

describe('entering a code', () => {
  test('sends it once, tells what it brought, and forgets the balance that was kept for the next start', async () => {
    await writeBalanceCache(await fetchRedeemRecords(), NOW);
    const keptBalances = () => [...stored.keys()].filter((key) => key.includes('balance'));
    // Proves that a balance was cached, without which the empty list at the end would say nothing.
    expect(keptBalances()).toHaveLength(1);
    const { store, changeCode, submit } = createRedeemInputFlow(ground);
    changeCode(' free\u30005 gb');
    // Both calls start before any reply, and the second stops at the submitting flag. The third,
    // below, stops at the code that the success has emptied. One request is left of three.
    await settle(Promise.all([submit(), submit()]));
    await settle(submit());

    expect(buyer.service.received(REDEEM).map(({ body }) => body)).toEqual([{ code: 'FREE5GB' }]);
    // Thirty days after 7 March is 6 April.
    const expiresAt = expect.stringMatching(/^2026\/04\/06 /);
    const result = { ok: true, grantedGb: '5.0GB', validHours: '约 30 天', expiresAt };
    expect(store.get()).toEqual({ code: '', submitting: false, result });
    expect(keptBalances()).toEqual([]);
  });

  test('keeps a refused one for correction, and hides the refusal while the next try runs', async () => {
    const { store, changeCode, submit } = createRedeemInputFlow(ground);
    changeCode('SPRING2025');
    await settle(submit());
    expect(store.get()).toMatchObject({ code: 'SPRING2025', result: { ok: false, reason: '此序号已过期，无法兑换。' } });

    // The amount comes as text and the expiry is missing: the amount must still read 300MB, with
    // dashes for both times.
    buyer.faults.set(REDEEM, { body: { code: 0, msg: '', data: { grantedMb: '300' } } });
    const again = submit();
    // Checked before the timers move, while the request is still on its way.
    expect(store.get()).toMatchObject({ submitting: true, result: null });
    await settle(again);
    expect(store.get().result).toEqual({ ok: true, grantedGb: '300MB', validHours: '—', expiresAt: '—' });
  });
});

test('a redeem without an answer is no failure, and points to the records', async () => {
  // The request gets no reply, so the result must be null and not false, and the code must stay in
  // the field.
  buyer.faults.set('/api/v1/member/redeem*', { transport: 'drop' });
  const { store, changeCode, submit } = createRedeemInputFlow(ground);
  changeCode('FREE5GB');
  await settle(submit());
  expect(store.get()).toMatchObject({ code: 'FREE5GB', result: { ok: null, reason: expect.stringMatching(/^兑换结果尚未确认/) } });
});

describe('the records', () => {
  test('name no figure before they are read or after a failure, and stay in sight while they are read again', async () => {
    const flow = createRedeemRecordsFlow(ground);
    const view = () => redeemRecordsView(flow.store.get());
    const unknown = { quotaValue: '—', quotaUnit: '', quotaActive: null };
    // The function that comes back takes the fault away again.
    const mend = buyer.faults.set(RECORDS, { refuse: 'VALIDATION_FAILED' });
    flow.focus();
    await jest.advanceTimersByTimeAsync(0);
    expect(view()).toMatchObject({ ...unknown, loading: false, loadFailed: true });

    mend();
    flow.retry();
    // Joins the load that retry has just begun. Hence two requests below: the failed one and this
    // shared one.
    flow.focus();
    expect(view()).toMatchObject({ ...unknown, loading: true, loadFailed: false });
    await jest.advanceTimersByTimeAsync(0);
    expect(buyer.service.received(RECORDS)).toHaveLength(2);
    const read = view();
    expect(read).toMatchObject({ quotaValue: '724', quotaUnit: 'MB', quotaActive: true, records: [{ code: 'FREE1G' }] });
    // Unlike retry, a focus leaves the old result in the store, so the view must not change while
    // the new load runs.
    flow.focus();
    expect(view()).toEqual(read);
  });

  // The rows cover a missing expiry, one exactly at NOW, which has expired already, and a status
  // that overrules an expiry still ahead. Without redeemedAt the time is the expiry: five hours
  // after 09:05 gives 14:05.
  test.each<[Partial<RedeemRecord>, string, string, string]>([
    [{ redeemedAt: inHours(-1), expiresAt: inHours(5) }, 'active', '有效 约 5 小时', '2026/03/07 08:05'],
    [{}, 'active', '有效 —', '—'],
    [{ usedMb: 300, expiresAt: inHours(0) }, 'expired', '已过期', '2026/03/07 09:05'],
    [{ status: 'expired', expiresAt: inHours(5) }, 'expired', '已过期', '2026/03/07 14:05'],
    [{ status: 'depleted' }, 'used', '已使用完毕', '—'],
  ])('show %j as %s', (facts, status, words, time) => {
    // A total of zero that was really read gives quotaActive false; null is kept for a total that
    // is not known.
    const records = [{ code: 'A', grantedMb: 300, ...facts }];
    const result = { ok: true, records, totalRemainingMb: 0, nextExpiresAt: null };
    expect(redeemRecordsView({ result, openedAt: NOW })).toMatchObject({
      quotaActive: false,
      records: [{ code: 'A', desc: `获得 300MB ｜ ${words}`, time, status }],
    });
  });
});
