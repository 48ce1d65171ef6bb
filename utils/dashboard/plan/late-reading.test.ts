import { openDashboard, pass } from '@/tests/fixtures/dashboard';
import { SEEDED_MEMBER } from '@/tools/service/backend';

beforeEach(() => void jest.useFakeTimers());
afterEach(() => void jest.useRealTimers());

test.each([
  ['free traffic', null, 'GET /api/v1/member/redeem/records', { records: [], remainingMb: 0 }],
  ['a plan', undefined, 'GET /api/v1/me/subscription/usage', { quotaPolicy: 'ACCOUNT_PERIOD_QUOTA_V1', availableBytes: '0' }],
])('a reading of %s that had run out before a connect does not end it, however late it comes', async (_, validUntil, route, data) => {
  const screen = await openDashboard({
    prepare({ state, faults }) {
      const membership = state.memberships.of(state.accounts.named(SEEDED_MEMBER.username));
      if (validUntil === null) membership.validUntil = null;
      // Without a round trip the next reading would hide the late one.
      faults.set('/api/*', { delayMs: 100 });
      faults.set(route, { delayMs: 8_000, body: { code: 0, data }, times: 1 });
    },
  });
  await pass(4_500);
  await Promise.all([screen.actions.connect.handleStart(), pass(1_000)]);
  expect(screen.store.get().isVpnConnected).toBe(true);
  await pass(20_000);
  expect([screen.store.get().isVpnConnected, screen.toasts]).toEqual([true, []]);
  screen.close();
});
