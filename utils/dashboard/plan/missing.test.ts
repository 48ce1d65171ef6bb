import { openDashboard, pass, type OpenDashboard } from '@/tests/fixtures/dashboard';
import type { PlayedService } from '@/tests/fixtures/played-service';
import { changeAppState } from '@/tests/platform/app-state';
import { SEEDED_MEMBER } from '@/tools/service/backend';
import { dashboardView } from '../view/view';
import type { VeltraneHomeProps, VeltraneSettingsPageProps } from '../view/view-model';

const SUBSCRIPTION = 'GET /api/v1/me/subscription';
const USAGE = `${SUBSCRIPTION}/usage`;
const down = { status: 503, body: 'down' };

let screen: OpenDashboard;

async function openWith(prepare: (service: PlayedService) => void): Promise<void> {
  screen = await openDashboard({ prepare });
  await pass(4_500);
}
beforeEach(() => jest.useFakeTimers());
afterEach(() => {
  screen.close();
  jest.useRealTimers();
});

const propsOf = (page: 'home' | 'settings') =>
  dashboardView({ state: { ...screen.store.get(), page }, inputs: screen.inputs.get(), actions: screen.actions }).page.props;
const home = () => propsOf('home') as VeltraneHomeProps;
const shown = () => [home().periodQuota?.amountText, (propsOf('settings') as VeltraneSettingsPageProps).member.quota];
const asked = () => screen.service.received(USAGE).length;

test("a plan's traffic that could not be read is no free traffic, and is read within the minute", async () => {
  await openWith((service) => service.faults.set(USAGE, { ...down, times: 1 }));
  expect(shown()).toEqual(['读取失败', '读取失败']);
  await pass(31_000);
  expect(shown()).toEqual(['107.5 GB', '107.5 GB']);
  const before = asked();
  await pass(120_000);
  expect(asked()).toBe(before);
});

test('what is known of a plan stands while the rest of it cannot be read', async () => {
  await openWith((service) => service.faults.set(SUBSCRIPTION, { ...down, times: 1 }));
  expect(shown()).toEqual(['107.5 GB', '107.5 GB']);
  screen.service.faults.set(USAGE, { ...down, times: 1 });
  await screen.actions.plan.readAgain();
  expect(shown()).toEqual(['107.5 GB', '107.5 GB']);
});

test('a member who may have a plan reads of no empty free traffic', async () => {
  await openWith(({ faults, state }) => {
    state.memberships.of(state.accounts.named(SEEDED_MEMBER.username)).freeTraffic = [];
    for (const route of [SUBSCRIPTION, USAGE]) faults.set(route, { ...down, times: 1 });
  });
  expect(home()).toMatchObject({ freeTraffic: null, freeTrafficError: true, isPlanAwaited: false });
  expect(shown()).toEqual([undefined, '—']);
  await pass(31_000);
  expect(shown()).toEqual(['107.5 GB', '107.5 GB']);
});

test('what was used before a purchase says nothing of the new plan', async () => {
  await openWith(({ state }) => {
    state.memberships.of(state.accounts.named(SEEDED_MEMBER.username)).validUntil = null;
  });
  expect(home().periodQuota).toBeNull();
  const { accounts, memberships } = screen.service.state;
  memberships.extend(accounts.named(SEEDED_MEMBER.username), 30, { sourceType: 'PURCHASE', productId: 'MONTHLY' });
  screen.service.faults.set(USAGE, { ...down, times: 1 });
  await screen.actions.plan.readAgain();
  expect(shown()).toEqual(['读取失败', '读取失败']);
});

test('an outage is told, and asked about twice a minute at most, and only while the member is there', async () => {
  await openWith((service) => service.faults.set('/api/*', { transport: 'timeout' }));
  await pass(60_000);
  expect(home()).toMatchObject({ isPlanAwaited: false, freeTraffic: null, freeTrafficError: true });
  const before = asked();
  await pass(600_000);
  const perMinute = (asked() - before) / 10;
  expect(perMinute).toBeGreaterThanOrEqual(1);
  expect(perMinute).toBeLessThanOrEqual(2);

  changeAppState('background');
  await pass(60_000);
  const inBackground = asked();
  await pass(600_000);
  expect(asked()).toBe(inBackground);
});
