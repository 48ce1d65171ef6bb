/*
 * Plays a member whose plan or traffic has just changed while the service still gives its earlier
 * answers or fails to answer. Each test opens a dashboard on a played service, lets fake time
 * pass, taps connect and checks that the tunnel stays up without a toast. The service's state is
 * changed directly, while faults decide what the dashboard gets to hear of it. The shared screen
 * is opened in each test and closed after it.
 */
import { openDashboard, pass, type OpenDashboard } from '@/tests/fixtures/dashboard';
import type { PlayedService } from '@/tests/fixtures/played-service';
import { SEEDED_MEMBER } from '@/tools/service/backend';
import { NODES_ROUTE } from '@/tools/service/nodes';
import { getMemberRedeemRecords, getMySubscription, getMyUsage, markMemberEntitlementChanged } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { dashboardView, type VeltraneHomeProps } from '..';
import { isConnected } from '../state';

const SUBSCRIPTION = 'GET /api/v1/me/subscription';
/**
 * Pairs each route with the call that reads it, so that an answer is pinned to the same route it
 * was read from.
 */
const READINGS = [
  [SUBSCRIPTION, getMySubscription],
  ['GET /api/v1/me/subscription/usage', getMyUsage],
  ['GET /api/v1/member/redeem/records', getMemberRedeemRecords],
] as const;
const DAY = 86_400_000;

let screen: OpenDashboard;

beforeEach(() => void jest.useFakeTimers());
// The screen closes while the fake clock is still in place, because its timers were set on that
// clock.
afterEach(() => {
  screen.close();
  jest.useRealTimers();
});

const accountOf = ({ state }: PlayedService) => state.accounts.named(SEEDED_MEMBER.username);
const membershipOf = (service: PlayedService) => service.state.memberships.of(accountOf(service));
const tap = () => screen.actions.connect.handleKeloConnect();
/**
 * Builds the view anew at each call, so two calls in one test can show different states.
 */
const home = () => {
  const { store, inputs, actions } = screen;
  return dashboardView({ state: store.get(), inputs: inputs.get(), actions }).page.props as VeltraneHomeProps;
};

/** The service goes on telling how things stand now, though they change. */
async function answerAsNow(forMs: number): Promise<void> {
  // Fixed before the first read, so all three pinned answers run out at the same moment.
  const until = Date.now() + forMs;
  for (const [route, read] of READINGS) {
    const { data } = await callWithMemberAuth(read);
    screen.service.faults.set(route, { body: { code: 0, msg: 'ok', data }, when: () => Date.now() < until });
  }
}

/**
 * Leaves nothing to connect with: no plan, and each grant of free traffic used to its full amount.
 */
function withoutPlan(service: PlayedService): void {
  const membership = membershipOf(service);
  membership.validUntil = null;
  membership.freeTraffic.forEach((traffic) => (traffic.usedMb = traffic.grantedMb));
}
const buyPlan = (service: PlayedService) =>
  Object.assign(membershipOf(service), { validUntil: Date.now() + DAY, subscriptionVersion: 9 });

test('an old usage that comes before the subscription can be read ends no tunnel', async () => {
  screen = await openDashboard({
    prepare(service) {
      membershipOf(service).usedBytes = 150e9;
      const readableAt = Date.now() + 15_000;
      // The tap comes 4.5 s after the dashboard has opened, and the 50 s that follow run past the
      // 15 s, so the subscription becomes readable within the test.
      service.faults.set(SUBSCRIPTION, { status: 502, when: () => Date.now() < readableAt });
    },
  });
  markMemberEntitlementChanged();
  await pass(4_500);
  tap();
  await pass(50_000);
  expect([isConnected(screen.store.get()), screen.toasts]).toEqual([true, []]);
});

test.each<[string, (service: PlayedService) => void, (service: PlayedService) => void]>([
  ['redeemed a code', withoutPlan, (service) => void service.state.codes.addTraffic(accountOf(service), 'FREE5GB')],
  ['bought a plan', withoutPlan, buyPlan],
  [
    'bought one, while the answer that tells of it first is lost',
    withoutPlan,
    (service) => {
      // The pinned answers end after 58 s, so the single 502 at 60.5 s hits an early answer that
      // could tell of the plan.
      const lostAt = Date.now() + 60_500;
      service.faults.set(SUBSCRIPTION, { status: 502, when: () => Date.now() >= lostAt, times: 1 });
      buyPlan(service);
    },
  ],
  [
    'bought more traffic for his plan',
    (service) => (membershipOf(service).usedBytes = 150e9),
    (service) => (membershipOf(service).usedBytes = 0),
  ],
])('who has just %s is not told to buy, connects at the first tap and stays connected', async (_, prepare, change) => {
  screen = await openDashboard({ prepare });
  await pass(4_500);
  // Makes sure that the hint was there, or its absence later would prove nothing.
  expect(home().blockedHint).toBeDefined();
  // Must come before the change, since it pins what the service says at this moment.
  await answerAsNow(58_000);
  change(screen.service);
  // The hint has to go after 2 s, while the nodes are still refused; the tap at 6 s comes when
  // they are given out again.
  const nodesComeAt = Date.now() + 3_000;
  screen.service.faults.set(NODES_ROUTE, { refuse: 'NO_ENTITLEMENT', when: () => Date.now() < nodesComeAt });
  markMemberEntitlementChanged();
  await pass(2_000);
  expect(home()).toMatchObject({ blockedHint: undefined });
  expect(home().periodQuota?.amountText).not.toBe('读取失败');
  await pass(4_000);
  tap();
  await pass(2_000);
  expect([isConnected(screen.store.get()), screen.toasts]).toEqual([true, []]);
  const lost = jest.fn();
  // Records a drop even if the tunnel comes back by itself. The 90 s reach past both the 58 s and
  // the 60.5 s.
  screen.store.watch(isConnected, lost);
  await pass(90_000);
  expect([lost.mock.calls, screen.toasts, screen.store.get().planChangedAt]).toEqual([[], [], null]);
  // Its ticket is from after the change.
  expect(screen.engine.state().opens).toBe(1);
});
