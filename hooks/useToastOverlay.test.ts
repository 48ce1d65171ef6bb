/*
 * Gives a notice while the app is in the background and checks that its time on screen is counted
 * from the return, under both kinds of test timers.
 */
import { act, renderHook } from '@testing-library/react-native';
import { changeAppState } from '@/tests/platform/app-state';
import { startPhoneTimers } from '@/tests/platform/timers';
import { useToastOverlay } from './useToastOverlay';

afterEach(() => jest.useRealTimers());

test.each([
  ['stand still', () => startPhoneTimers()],
  ['run on for some work', () => jest.useFakeTimers()],
])('a notice that was given in the background, where timers %s, can be read at the return', async (_, startTimers) => {
  startTimers();
  const { result } = renderHook(() => useToastOverlay());
  const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));
  changeAppState('background');
  act(() => result.current.showToast('lost', 'error'));
  // No hiding is scheduled in the background, so even a minute does not use up the notice.
  await pass(60_000);
  changeAppState('active');
  await pass(2_500);
  expect(result.current.message).toEqual({ type: 'error', text: 'lost' });
  // This makes 4,000 ms since the return, past the 3,000 shown and the 300 of fading out.
  await pass(1_500);
  expect(result.current.message).toBeNull();
});
