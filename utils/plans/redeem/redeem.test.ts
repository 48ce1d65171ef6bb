/*
 * Drives redeemPromoCode and fetchRedeemRecords against a played service, once as a signed-in
 * member and once as a device of a brand without members. A typical test sets a fault on a route,
 * starts the call, moves the fake clock past the waiting and compares the outcome; whatFollowed
 * tells whether the grant was announced. Much of it concerns lost answers, where the records must
 * settle whether the code was redeemed. The memory of sent and told codes lives on between tests,
 * so their order can matter.
 */
import { runtimeConfig } from '@/platform/simulated/box';
import { playService, type PlayedService } from '@/tests/fixtures/played-service';
import { signIn } from '@/tests/fixtures/signed-in-member';
import { native } from '@/tests/platform/native-modules';
import type { Fault } from '@/tools/service/faults';
import { BRAND_FEATURES } from '@/utils/brand';
import { tokenManager } from '@/utils/credentials/token-manager';
import { tryRefreshToken, type RefreshOutcome } from '@/utils/token-refresh';
import { consumeMemberEntitlementChanged } from '@/utils/member-api';
import { takeMemberReticket } from '@/utils/member-connection/reticket';
import * as deviceIds from '@/utils/account/install-report';
import { fetchRedeemRecords, REDEEM_ERROR_TEXT, redeemPromoCode, type RedeemErrorCode } from '.';

jest.mock('@/utils/token-refresh', () => ({ tryRefreshToken: jest.fn() }));

let service: PlayedService;

const failure = (code: RedeemErrorCode) => ({ ok: false, code, message: REDEEM_ERROR_TEXT[code] });
const whatFollowed = () => [consumeMemberEntitlementChanged(), takeMemberReticket()];

/** Each test has a day of its own: the app remembers what it has told of a code. */
let day = Date.UTC(2026, 0, 1);

beforeEach(() => {
  jest.useFakeTimers({ now: (day += 86_400_000) });
  native.box = { rc: runtimeConfig({}) };
  service = playService();
  // Called for its effect: marks left by an earlier test are taken away.
  whatFollowed();
});
afterEach(() => {
  jest.restoreAllMocks();
  jest.useRealTimers();
});

describe('a member', () => {
  const REDEEM = 'POST /api/v1/member/redeem';
  beforeEach(signIn);

  test('gets the traffic of a good code, and a new ticket for it', async () => {
    const expiresAt = new Date(Date.now() + 30 * 86_400_000).toISOString();
    expect(await redeemPromoCode(' FREE5GB ')).toEqual({ ok: true, data: { grantedMb: 5120, balanceMb: 5844, expiresAt } });
    expect(whatFollowed()).toEqual([true, 'redeem']);
  });

  // NEED_LOGIN is not in the table of refusals, and the member lane does not read msg, so both
  // give UNKNOWN. The refused row must stand above the unconfirmed ones: those leave FREE5GB
  // without an answer, and a later unsent try would then count as lost too.
  test.each<[RedeemErrorCode, Fault]>([
    ['DEVICE_CAP', { refuse: 'DEVICE_CAP' }],
    ['UNKNOWN', { refuse: 'NEED_LOGIN' }],
    ['UNKNOWN', { body: { code: 1, msg: '序号已过期' } }],
    ['UNKNOWN', { transport: 'refused' }],
    ['UNCONFIRMED', { body: { code: 0, msg: 'ok' } }],
    ['UNCONFIRMED', { transport: 'stall' }],
    ['UNCONFIRMED', { status: 503 }],
  ])('is told %s after %j', async (code, fault) => {
    service.faults.set(REDEEM, fault);
    // Not awaited yet: the clock has to be moved while the call is waiting, or a stalled one would
    // not end.
    const result = redeemPromoCode('FREE5GB');
    await jest.advanceTimersByTimeAsync(60_000);
    expect(await result).toEqual(failure(code));
    expect(whatFollowed()).toEqual([false, null]);
  });

  const GRANT = { ok: true, data: { grantedMb: 5120, balanceMb: 5844 } };
  const redeem = async (code = 'FREE5GB') => {
    const result = redeemPromoCode(code);
    await jest.advanceTimersByTimeAsync(60_000);
    return result;
  };

  test.each<Fault>([{ transport: 'stall' }, { transport: 'drop' }, { status: 502 }, { flow: 'broken' }])(
    'gets the traffic that was granted before %j',
    async (fault) => {
      // With after set, the service redeems the code before the fault strikes, so the lost answer
      // is made good from the records.
      service.faults.set(REDEEM, { ...fault, after: true });
      expect(await redeem()).toMatchObject(GRANT);
      expect(whatFollowed()).toEqual([true, 'redeem']);
    },
  );

  test('is told of the grant by the next try, when the records could not be read at the first', async () => {
    service.faults.set(REDEEM, { transport: 'drop', after: true, times: 1 });
    service.faults.set('GET /api/v1/member/redeem/records', { status: 500, times: 2 });
    expect(await redeem()).toEqual(failure('UNCONFIRMED'));
    service.faults.set(REDEEM, { transport: 'refused', times: 1 });
    expect(await redeem()).toEqual(failure('UNCONFIRMED'));
    // Ten minutes are more than the two of clock tolerance, so the record matches only because the
    // time of the first sending was kept.
    await jest.advanceTimersByTimeAsync(600_000);
    expect(await redeem()).toMatchObject(GRANT);
    expect(whatFollowed()).toEqual([true, 'redeem']);
    // The grant has been told by now, so the same record no longer explains the refusal.
    expect(await redeem()).toEqual(failure('REDEEM_LIMIT'));
  });

  test('gets the traffic also when the code was sent a second time on its way', async () => {
    // Plays the first copy of the code arriving ahead of the app's own, which is then refused with
    // REDEEM_LIMIT.
    service.state.codes.addTraffic(service.state.accounts.named('member'), 'FREE5GB');
    expect(await redeem()).toMatchObject(GRANT);
    expect(await redeem()).toEqual(failure('REDEEM_LIMIT'));
  });

  test('does not take an earlier redeem of the same code for this one', async () => {
    await redeem();
    await jest.advanceTimersByTimeAsync(1_800_000);
    // The old grant is half an hour away from this sending, so it does not match, and the lost
    // answer stays unconfirmed. The next try gets a plain refusal and readable records without a
    // match, which settles it.
    service.faults.set(REDEEM, { transport: 'drop', times: 1 });
    expect([await redeem(), await redeem()]).toEqual([failure('UNCONFIRMED'), failure('REDEEM_LIMIT')]);
  });

  test('sends nothing without a code or a session', async () => {
    expect([await redeemPromoCode(' \n'), await redeemPromoCode(null)]).toEqual([failure('INVALID'), failure('INVALID')]);
    await tokenManager.clearTokenAndNotify();
    expect(await redeemPromoCode('FREE5GB')).toEqual(failure('NEED_LOGIN'));
    expect(service.received(REDEEM)).toEqual([]);
  });
});

describe('a device of a brand without members', () => {
  const REDEEM = 'POST /api/client/veltrane/redeem';
  const RECORDS = 'GET /api/client/veltrane/redeem/records';
  // The flag is read at call time, so a spied getter is enough to switch lanes.
  beforeEach(() => void jest.spyOn(BRAND_FEATURES, 'memberAuthEnabled', 'get').mockReturnValue(false));

  test('redeems a code once, and finds it in its records', async () => {
    expect(await redeemPromoCode('FREE1G')).toMatchObject({ ok: true, data: { grantedMb: 1024, balanceMb: 1024 } });
    expect(whatFollowed()).toEqual([false, null]);
    expect(await redeemPromoCode('FREE1G')).toEqual(failure('REDEEM_LIMIT'));
    // The fake clock has not moved since the redeem, so now is also the time on the record.
    const [redeemedAt, expiresAt] = [0, 7].map((days) => new Date(Date.now() + days * 86_400_000).toISOString());
    expect(await fetchRedeemRecords()).toEqual({
      ok: true,
      records: [{ code: 'FREE1G', grantedMb: 1024, usedMb: 0, remainingMb: 1024, redeemedAt, expiresAt }],
      totalRemainingMb: 1024,
      remainingFrom: 'bo',
      nextExpiresAt: expiresAt,
    });
  });

  // The name is the first one present of data.errorCode, data.error and error; msg is read when
  // that is no known refusal. Where a msg fits several wordings, the first in the list wins:
  // "已有一份權益，次數已達上限" also speaks of a limit, yet gives ACTIVE_EXISTS. Blanks and line breaks are
  // taken out before matching.
  test.each<[RedeemErrorCode, object | string]>([
    ['EXPIRED', { code: 1, msg: '已停用', data: { errorCode: ' expired ', error: 'DISABLED' } }],
    ['EXHAUSTED', { code: 1, error: 'INVALID', data: { error: 'EXHAUSTED' } }],
    ['DISABLED', { code: 1, error: 'DISABLED' }],
    ['ACTIVE_EXISTS', { code: 1, msg: '已有一份權益，次數已達上限' }],
    ['REDEEM_LIMIT', { code: 1, msg: '此设备的兑换次数已达上限' }],
    ['DEVICE_CAP', { code: 1, msg: '本機\n已達兌換上限' }],
    ['EXHAUSTED', { code: 1, msg: '已达兑换上限，序号已失效' }],
    ['EXPIRED', { code: 1, msg: '序號無效：已 過 期', error: 'E17' }],
    ['NOT_STARTED', { code: 1, msg: '活动未开放，暂时停用' }],
    ['DISABLED', { code: 1, msg: '已封鎖的無效序號' }],
    ['INVALID', { code: 1, msg: '格式不对' }],
    ['UNCONFIRMED', { code: 0 }],
    ['UNCONFIRMED', '<html>'],
  ])('is told %s after %j', async (code, body) => {
    service.faults.set(REDEEM, { body });
    expect(await redeemPromoCode('FREE1G')).toEqual(failure(code));
  });

  test("is told the service's own words when they fit no known refusal", async () => {
    service.faults.set(REDEEM, { body: { code: 1, msg: ' 维护中 ' } });
    expect(await redeemPromoCode('FREE1G')).toEqual({ ok: false, code: 'UNKNOWN', message: '维护中' });
  });

  test.each([
    ['0A1B2C3D', {}],
    ['FFFF0000', { legacyDeviceId: 'FFFF0000' }],
  ])('whose earlier id was %s adds %j to its code', async (legacyId, added) => {
    jest.spyOn(deviceIds, 'shortDeviceId').mockResolvedValue('0A1B2C3D');
    jest.spyOn(deviceIds, 'legacyShortDeviceId').mockResolvedValue(legacyId);
    await redeemPromoCode('FREE1G');
    expect(service.received(REDEEM).map(({ body }) => body)).toEqual([{ code: 'FREE1G', deviceId: '0A1B2C3D', ...added }]);
  });

  test.each([
    [1, { ok: true }],
    [Infinity, failure('UNCONFIRMED')],
  ])('that cannot reach %d origins ends with %j', async (times, outcome) => {
    // One stalled origin is made up for by the next; when all stall, the answer counts as lost.
    service.faults.set(REDEEM, { transport: 'stall', times });
    const result = redeemPromoCode('FREE1G');
    await jest.advanceTimersByTimeAsync(120_000);
    expect(await result).toMatchObject(outcome);
  });

  test.each<[RefreshOutcome, string[]]>([
    ['refreshed', ['Bearer old', 'Bearer new']],
    ['aborted', ['Bearer old', 'Bearer new']],
    ['retryable', ['Bearer old']],
  ])('whose token is refused, and whose refresh is %s, sends %j', async (outcome, sent) => {
    await tokenManager.setToken('old');
    // The token changes whatever the outcome, so the outcome alone decides on a second sending.
    // The service refuses the new token as well, which shows that there is no third.
    jest.mocked(tryRefreshToken).mockImplementation(() => tokenManager.setToken('new').then(() => outcome));
    service.faults.set(REDEEM, { refuse: 'TOKEN_INVALID' });
    expect(await redeemPromoCode('FREE1G')).toMatchObject({ code: 'UNKNOWN' });
    expect(service.received(REDEEM).map(({ header }) => header('authorization'))).toEqual(sent);
  });

  // An array of records does not count when code is not 0.
  test.each<Fault>([{ transport: 'drop' }, { body: '<html>' }, { body: { code: 1, msg: '', data: { records: [] } } }])(
    'has no records after %j',
    async (fault) => {
      service.faults.set(RECORDS, fault);
      const result = fetchRedeemRecords();
      await jest.advanceTimersByTimeAsync(60_000);
      expect(await result).toEqual({ ok: false, records: [], totalRemainingMb: 0, nextExpiresAt: null });
    },
  );
});
