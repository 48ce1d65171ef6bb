import { MINUTE, openPlainDashboard, pass, type PlainDashboard } from '@/tests/fixtures/plain-dashboard';
import { changeAppState } from '@/tests/platform/app-state';
import { ORDERS, ROUTES, type SeededUser } from '@/tools/service/plain';
import { connectionManager } from '@/utils/connection-manager';
import { setGlobalPromptManager, type PendingPrompt } from '@/utils/notices/prompt';
import { allowanceTexts, formatMinutesToMMSS } from './texts';

let screen: PlainDashboard;
let prompts: PendingPrompt[];

const texts = () => allowanceTexts(screen.store.get());
const told = () => prompts.map(({ request }) => `${request.title}: ${request.message}`);

function report(remainingTrafficMb: number | null, remainingDurationMinutes: number | null, isLimited = true): void {
  connectionManager.onQuotaUpdate?.({ remainingTrafficMb, remainingDurationMinutes, isLimited });
}

async function connectAs(user: SeededUser): Promise<void> {
  screen = await openPlainDashboard({ user });
  await screen.connect();
  expect(screen.store.get().isVpnConnected).toBe(true);
}

async function expectEnded(): Promise<void> {
  await pass(MINUTE);
  screen.expectDown();
  expect([texts().quotaCountdownText, connectionManager.onQuotaUpdate]).toEqual(['未限制', null]);
}

beforeEach(() => {
  prompts = [];
  setGlobalPromptManager((prompt) => void prompts.push(prompt));
});
afterEach(() => screen.leave());

test('the first heartbeat tells what is left of the day; used up, the connection ends once and offers more', async () => {
  await connectAs('daily');
  const speed = '下载 20M / 上传 10M';
  expect(texts()).toEqual({ tier: '每日流量', speed, quotaCountdownText: '剩餘 500 MB', throttleText: '正常' });
  // That heartbeat both reports nothing left and orders the end.
  screen.user.usedTrafficMb = 500;
  await pass(MINUTE);
  await expectEnded();
  expect(told()).toEqual(['流量已用完: 今日流量已用完，明天 00:00 重置']);
  prompts[0]?.settle({ actionKey: 'upgrade', checkboxChecked: false });
  await pass(0);
  expect(prompts[1]?.request.title).toBe('請聯繫管理員');
});

test('the time is counted down by the second and ends the connection, and the next one can be ended too', async () => {
  await connectAs('plain');
  report(null, 1.5);
  expect(texts().quotaCountdownText).toBe('剩餘 01:30');
  await pass(89_000);
  expect([texts().quotaCountdownText, prompts]).toEqual(['剩餘 00:01', []]);
  await expectEnded();
  screen.plain.heartbeats.orderNext(ORDERS.disconnect('維護中'));
  void screen.actions.connect.handleStart();
  await expectEnded();
  expect(told()).toEqual(['連線時間已到: 本次連線時間已達上限，請稍後重新連線', '連線已中斷: 維護中']);
});

test('a report shows what it has; one without a figure ends nothing, and only lifts a count when the limit is gone', async () => {
  await connectAs('plain');
  const shownAfter = async (ms: number, ...reported: Parameters<typeof report>) => {
    report(...reported);
    await pass(ms);
    return texts().quotaCountdownText;
  };
  expect(await shownAfter(0, 512.6, null)).toBe('剩餘 513 MB');
  expect(await shownAfter(0, null, 0)).toBe('受限额度');
  expect(await shownAfter(0, 0, 0.5)).toBe('剩餘 00:30');
  expect(await shownAfter(2_000, null, null)).toBe('剩餘 00:28');
  expect(await shownAfter(MINUTE, null, null, false)).toBe('未限制');
  expect([screen.store.get().isVpnConnected, prompts]).toEqual([true, []]);
  expect([6_000, -1].map(formatMinutesToMMSS)).toEqual(['100:00', '00:00']);
});

test('back in the foreground the count goes on from the last heartbeat', async () => {
  await connectAs('timed');
  screen.service.faults.set(ROUTES.heartbeat, { transport: 'stall' });
  await pass(20_000);
  expect(texts().quotaCountdownText).toMatch(/^剩餘 29:3/);
  changeAppState('background');
  changeAppState('active');
  await pass(2_000);
  expect(texts().quotaCountdownText).toMatch(/^剩餘 29:5/);
});

test('the tier is asked for every minute of a connection, and a failure leaves the last one', async () => {
  await connectAs('plain');
  const data = { tierName: '尖峰', isThrottled: true };
  screen.service.faults.set(ROUTES.tier, { body: { code: 0, data } });
  await pass(MINUTE);
  const throttled = { tier: '尖峰', speed: '不限速', throttleText: '尖峰降速中' };
  expect(texts()).toMatchObject(throttled);
  for (const fault of [{ status: 500 }, { body: { code: 1, data: {} } }, { transport: 'reset' } as const]) {
    screen.service.faults.set(ROUTES.tier, fault);
    await pass(MINUTE);
    expect(texts()).toMatchObject(throttled);
  }
  await Promise.all([screen.actions.close.handleStop(), pass(20_000)]);
  screen.service.requests.length = 0;
  await pass(5 * MINUTE);
  expect(screen.service.requests).not.toContain(ROUTES.tier);
});
