/*
 * Checks on fake timers that a refused plan request keeps the plan awaited at 2.9 seconds and no
 * longer at three.
 */
import { openDashboard, pass } from '@/tests/fixtures/dashboard';

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test('a plan that cannot be read is waited for no longer than three seconds', async () => {
  const refuse = { status: 503, body: 'down' };
  const { store, close } = await openDashboard({
    prepare: ({ faults }) => void faults.set('GET /api/v1/me/subscription', refuse),
  });
  await pass(2_900);
  expect(store.get().isPlanAwaited).toBe(true);
  await pass(100);
  expect(store.get().isPlanAwaited).toBe(false);
  close();
});
