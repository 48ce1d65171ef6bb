/*
 * Checks how the rest of a member's traffic decides over his tunnel: when it is closed, what the
 * next tap tells him, and what is kept for the next start. The tests change the membership on the
 * played service and let fake time pass until the dashboard has read it again. A default screen is
 * opened before each test; openWith replaces it where the service must be prepared first. Whatever
 * screen holds at the end is closed, so a test that opens another must close the one before.
 */
import { openDashboard, pass, type OpenDashboard } from '@/tests/fixtures/dashboard';
import type { PlayedService } from '@/tests/fixtures/played-service';
import { stored } from '@/tests/platform/key-value';
import { SEEDED_MEMBER } from '@/tools/service/backend';
import type { Fault } from '@/tools/service/faults';
import { sleep } from '@/utils/common/clock';
import * as redeem from '@/utils/plans/redeem';
import { createDashboard } from '..';

// Spreads the real exports into a plain object, whose properties jest.spyOn can replace; the
// functions themselves stay the real ones.
jest.mock('@/utils/plans/redeem', () => ({ __esModule: true, ...jest.requireActual('@/utils/plans/redeem') }));

const GB = 1_000_000_000;

let screen: OpenDashboard;

beforeEach(async () => {
  jest.useFakeTimers();
  screen = await openDashboard();
});
afterEach(() => {
  screen.close();
  jest.restoreAllMocks();
  jest.useRealTimers();
});

/**
 * Runs the start and the fake clock side by side. Awaited alone, a start would hang on any timer
 * it waits for, since nothing else moves the time.
 */
const connect = () => Promise.all([screen.actions.connect.handleStart(), pass(1_000)]);

const membershipAt = ({ state }: PlayedService) =>
  state.memberships.of(state.accounts.named(SEEDED_MEMBER.username));

describe('what a member may still use', () => {
  const openWith = async (prepare: (service: PlayedService) => unknown) => {
    // The screen from beforeEach would otherwise stay open beside the new one, as afterEach closes
    // just the last.
    screen.close();
    screen = await openDashboard({ prepare });
    await pass(4_500);
  };
  const useUp = (service: PlayedService) =>
    membershipAt(service).freeTraffic.forEach((traffic) => (traffic.usedMb = traffic.grantedMb));

  test('without a plan, the tunnel ends with the free traffic, and a tap says why', async () => {
    await openWith((service) => Object.assign(membershipAt(service), { validUntil: null }));
    await connect();
    useUp(screen.service);
    // Refreshes come every 30 s while connected, so 31 s take in one that reads the used-up
    // traffic.
    await pass(31_000);
    expect(screen.engine.state().status).toBe('disconnected');
    // The close itself shows no toast here; the reason comes with the tap.
    expect(screen.toasts).toEqual([]);
    screen.actions.connect.handleKeloConnect();
    expect(screen.toasts).toEqual(['无可用流量，请购买套餐或输入序号']);
  });

  // Two ways of not knowing the plan: the service fails, or it answers with a status of null. In
  // both, free traffic of 0 must not end the tunnel, and 40 s leave room for a refresh to try.
  test.each<Fault>([
    { status: 503, body: 'down' },
    { body: { code: 0, msg: 'ok', data: { status: null, paidVpnAccessEnabled: false } } },
  ])('nobody is cut off for want of free traffic while the service says of his plan: %j', async (fault) => {
    await openWith((service) => {
      useUp(service);
      service.faults.set('GET /api/v1/me/subscription', fault);
    });
    screen.actions.connect.handleKeloConnect();
    await pass(40_000);
    expect(screen.store.get()).toMatchObject({ isVpnConnected: true, freeTraffic: { remainingMb: 0 } });
  });

  test("a plan's traffic that is used up closes the tunnel, and the next tap asks again", async () => {
    await pass(4_500);
    await connect();
    const membership = membershipAt(screen.service);
    membership.usedBytes = 150 * GB;
    await pass(31_000);
    const exhausted = '本期流量已用完，购买流量重置包可恢复当期流量';
    expect(screen.toasts).toEqual([exhausted]);
    expect(screen.engine.state().status).toBe('disconnected');
    expect(screen.store.get()).toMatchObject({ isVpnConnected: false, memberConnectedNodeId: null });

    screen.actions.connect.handleKeloConnect();
    await pass(1_000);
    // A tap on a used-up plan leads to the usage page instead of connecting.
    expect(screen.routes).toEqual(['/(app)/kelo-usage']);
    // No time passes between this reset and the tap, so the dashboard cannot have read the new
    // figure before it.
    membership.usedBytes = 0;
    screen.store.set({ memberNodes: [] });
    screen.actions.connect.handleKeloConnect();
    await pass(2_000);
    expect(screen.store.get().isVpnConnected).toBe(true);
  });

  test('who is refused because his plan has ended hears so at his next tap', async () => {
    await openWith(useUp);
    // The plan ends after the dashboard has read it as valid. The first tap therefore runs into a
    // refusal and a general message, and the second, 1 s later, names the cause.
    membershipAt(screen.service).validUntil = Date.now() - 1;
    for (let taps = 0; taps < 2; taps++) {
      screen.actions.connect.handleKeloConnect();
      await pass(1_000);
    }
    expect(screen.toasts).toEqual(['会员连接失败，请稍后重试', '套餐已到期，请续费后再连接']);
  });

  test('nobody is connected once the dashboard has closed', async () => {
    await openWith((service) => (membershipAt(service).usedBytes = 150 * GB));
    membershipAt(screen.service).usedBytes = 0;
    screen.actions.connect.handleKeloConnect();
    // Closes right after the tap, while its work is still under way; the 2 s would be enough for
    // it to connect.
    screen.close();
    await pass(2_000);
    expect(screen.engine.state().status).toBe('disconnected');
  });

  test('is asked for once when free traffic ends, though the service goes on naming that end', async () => {
    const nextExpiresAt = new Date(Date.now() + 15_000).toISOString();
    const records = { ok: true, totalRemainingMb: 5, nextExpiresAt } as redeem.RedeemRecordsResult;
    // Every answer takes 2.5 s and names the same end, even once that end has passed.
    const asked = jest.spyOn(redeem, 'fetchRedeemRecords').mockImplementation(() => sleep(2_500).then(() => records));
    await pass(4_500);
    await connect();
    // Drops the calls from opening and connecting. About 5.5 s have passed, so the next 20 s
    // contain the end at 15 s but not the first 30 s refresh, and one call is left to count.
    asked.mockClear();
    await pass(20_000);
    expect(asked).toHaveBeenCalledTimes(1);
  });

  test('is shown at the next start before the service answers, unless its time is over', async () => {
    await pass(4_500);
    const { remainingMb, nextExpiresAt } = screen.store.get().freeTraffic ?? {};
    // With every call refused, what the new dashboard shows can come from storage alone.
    screen.service.faults.set('/api/*', { transport: 'refused' });
    async function startAgain() {
      screen.close();
      const next = createDashboard();
      next.show();
      // Hands the new dashboard to afterEach and to the next startAgain, which both end whatever
      // screen.close points to.
      screen.close = next.end;
      await pass(0);
      return next.store.get().cachedFreeTraffic;
    }
    expect(await startAgain()).toEqual({ remainingMb, nextExpiresAt });
    // Moves the clock exactly to the end without running timers: at that very moment the kept
    // traffic already counts as over.
    jest.setSystemTime(Date.parse(nextExpiresAt ?? ''));
    expect(await startAgain()).toBeNull();
  });

  test('is kept for the next start anew only when it has changed', async () => {
    await pass(4_500);
    await connect();
    const kept = () => [...stored].find(([key]) => key.includes('balance'))?.[1] ?? '';
    const first = kept();
    // Five minutes hold about ten refreshes. The stored text is compared whole, so a copy with
    // even one changed field would fail.
    await pass(5 * 60_000);
    expect(kept()).toBe(first);
    useUp(screen.service);
    await pass(31_000);
    expect(JSON.parse(kept())).toMatchObject({ remainingMb: 0 });
  });

  test('a reading from before a connect does not end it', async () => {
    await pass(4_500);
    // Marks an empty quota as read at epoch 0. The connect raises held.connectEpoch above it, so
    // the reading belongs to the time before.
    screen.store.set({ usageData: { quotaPolicy: 'ACCOUNT_PERIOD_QUOTA_V1', availableBytes: '0' }, readingEpoch: 0 });
    await connect();
    expect(screen.store.get().isVpnConnected).toBe(true);
  });
});
