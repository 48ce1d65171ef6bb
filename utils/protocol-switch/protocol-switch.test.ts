/*
 * Checks refusals, the cooldown and the lifetime of a hint with fake time and an in-memory store.
 * Each test makes its own instance, so nothing but the store can pass between instances.
 */
import { stored } from '@/tests/platform/key-value';
import { createProtocolSwitch } from '.';

const WISH = { userId: 7, currentNodeId: 3, reason: 'test', canAccessVless: null };

beforeEach(() => {
  jest.useFakeTimers({ now: 1_000 });
  stored.clear();
});

test.each([
  [{ userId: 0 }, 'invalid_userid'],
  [{ currentNodeId: NaN }, 'invalid_nodeid'],
  [{ canAccessVless: false }, 'vless_not_entitled'],
])('a wish with %p is refused and leaves no hint', async (change, skippedReason) => {
  const answer = await createProtocolSwitch().triggerAutoProtocolSwitch({ ...WISH, ...change });
  expect([answer, stored.size]).toEqual([{ fired: false, skippedReason }, 0]);
});

test('a user is switched at most once a minute', async () => {
  const { triggerAutoProtocolSwitch: trigger } = createProtocolSwitch();
  await trigger(WISH);
  // One millisecond short of the cooldown. The refused wish must not restart it, since the same
  // user is switched again at exactly 60,000 ms.
  jest.advanceTimersByTime(59_999);
  expect(await trigger(WISH)).toEqual({ fired: false, skippedReason: 'cooldown' });
  expect(await trigger({ ...WISH, userId: 8 })).toMatchObject({ fired: true });
  jest.advanceTimersByTime(1);
  expect(await trigger(WISH)).toMatchObject({ fired: true });
});

test('the hint outlives a restart, and is removed after half an hour', async () => {
  await createProtocolSwitch().triggerAutoProtocolSwitch(WISH);
  // A second instance stands for the restart: its maps are empty and the hint can come from the
  // store alone.
  const { getColdStartForceHintSync: hintOf } = createProtocolSwitch();
  expect(hintOf(7)).toBeNull();
  // The async form also lets the pending read settle while time moves.
  await jest.advanceTimersByTimeAsync(1_799_999);
  expect(hintOf(7)).toEqual({
    ts: 1_000,
    ttl_ms: 1_800_000,
    forceProtocol: 'vless-reality',
    disabledTags: ['sk6-direct'],
  });
  jest.advanceTimersByTime(1);
  // The getter runs first and removes the expired hint, so the size is read afterwards.
  expect([hintOf(7), stored.size]).toEqual([null, 0]);
});
