import { openDashboard, pass, type OpenDashboard } from '@/tests/fixtures/dashboard';
import { SEEDED_MEMBER } from '@/tools/service/backend';
import { redeemPromoCode } from '@/utils/plans/redeem';

const REDEEM = 'POST /api/v1/member/redeem';
const RECORDS = 'GET /api/v1/member/redeem/records';
const NO_TRAFFIC = '无可用流量，请购买套餐或输入序号';

let screen: OpenDashboard;

/** A member without a plan, whose free traffic is used up. */
beforeEach(async () => {
  jest.useFakeTimers();
  screen = await openDashboard({
    prepare({ state }) {
      const membership = state.memberships.of(state.accounts.named(SEEDED_MEMBER.username));
      membership.validUntil = null;
      membership.freeTraffic.forEach((traffic) => (traffic.usedMb = traffic.grantedMb));
    },
  });
  await pass(4_500);
});
afterEach(() => {
  screen.close();
  jest.useRealTimers();
});

/** On the web site, or on another phone. */
const redeemElsewhere = () =>
  screen.service.state.codes.addTraffic(screen.service.state.accounts.named(SEEDED_MEMBER.username), 'FREE5GB');

const tap = () => screen.actions.connect.handleKeloConnect();
const isConnected = () => screen.store.get().isVpnConnected;

test.each([100, 4_000])('a code that is redeemed %i ms after he has come home counts at once', async (laterMs) => {
  screen.service.faults.set(REDEEM, { delayMs: 5_000 });
  screen.service.faults.set(RECORDS, { delayMs: 300, after: true });
  void redeemPromoCode('FREE5GB');
  await pass(5_000 - laterMs);
  screen.actions.follow.handleFocus();
  await pass(laterMs + 1_000);
  expect(screen.store.get().freeTraffic).toMatchObject({ remainingMb: 5_120 });
  tap();
  await pass(2_000);
  expect([isConnected(), screen.toasts]).toEqual([true, []]);
});

test('a redeemed code counts at the next tap although the look at the traffic has failed', async () => {
  const mend = screen.service.faults.set(RECORDS, { status: 500 });
  await Promise.all([redeemPromoCode('FREE5GB'), pass(1_000)]);
  mend();
  tap();
  await pass(3_000);
  expect([isConnected(), screen.toasts]).toEqual([true, []]);
});

describe('before a tap is refused for want of traffic', () => {
  beforeEach(() => pass(31_000));

  test('the service is asked, once for all taps, and the traffic that it tells of is used', async () => {
    redeemElsewhere();
    screen.service.faults.set('/api/*', { delayMs: 200 });
    const before = screen.service.received(RECORDS).length;
    tap();
    tap();
    expect(screen.store.get().isAskingTraffic).toBe(true);
    await pass(5_000);
    expect(screen.store.get().isAskingTraffic).toBe(false);
    expect([isConnected(), screen.toasts, screen.engine.state().opens]).toEqual([true, [], 1]);
    expect(screen.service.received(RECORDS).length - before).toBe(2);
  });

  test('the nodes are asked for too when the service has named none to him', async () => {
    screen.store.set({ memberNodes: [] });
    redeemElsewhere();
    tap();
    await pass(2_000);
    expect([isConnected(), screen.toasts]).toEqual([true, []]);
  });

  test('a recent reading is believed', async () => {
    tap();
    await pass(1_000);
    redeemElsewhere();
    tap();
    expect([isConnected(), screen.toasts]).toEqual([false, [NO_TRAFFIC, NO_TRAFFIC]]);
  });

  test('a service that does not answer soon leaves it at that, and its late answer serves the next tap', async () => {
    redeemElsewhere();
    screen.service.faults.set(RECORDS, { delayMs: 8_000, times: 1 });
    tap();
    await pass(5_100);
    expect(screen.toasts).toEqual([NO_TRAFFIC]);
    await pass(5_000);
    expect(isConnected()).toBe(false);
    tap();
    await pass(2_000);
    expect([isConnected(), screen.toasts]).toEqual([true, [NO_TRAFFIC]]);
  });

  test.each([
    ['has signed out', () => screen.close()],
    ['has come back to a phone that slept', () => jest.setSystemTime(Date.now() + 600_000)],
  ])('nothing comes of it once the member %s', async (_, leave) => {
    redeemElsewhere();
    screen.service.faults.set('/api/*', { delayMs: 1_000 });
    tap();
    leave();
    await pass(10_000);
    expect([screen.engine.state().opens, screen.toasts]).toEqual([0, []]);
  });
});

test('no page of usage opens over the one that he has gone to while the service was asked', async () => {
  const { state, faults } = screen.service;
  const membership = state.memberships.of(state.accounts.named(SEEDED_MEMBER.username));
  Object.assign(membership, { validUntil: Date.now() + 86_400_000, usedBytes: 150_000_000_000 });
  await pass(3_000);
  screen.actions.follow.handleFocus();
  await pass(1_000);
  faults.set('/api/*', { delayMs: 2_000 });
  tap();
  screen.actions.follow.handleBlur();
  await pass(5_000);
  expect(screen.routes).toEqual([]);
});
