/*
 * Drives the hook through warm resumes on fake timers and checks which phase shows at which
 * moment. Steps are timed from `begin`, so the waits in a test add up from that call.
 */
import { act, renderHook } from '@testing-library/react-native';
import { Animated } from 'react-native';
import * as reducedMotion from '@/platform/reduced-motion';
import { useWarmResumeUi } from './useWarmResumeUi';

jest.useFakeTimers();

let answerReducedMotion = false;

function start() {
  // The variable is read when the hook asks, so a test sets it before `start`.
  jest.spyOn(reducedMotion, 'isReduceMotionEnabled').mockImplementation(async () => answerReducedMotion);
  const { result } = renderHook(() => useWarmResumeUi());
  const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));
  return { ui: () => result.current, pass };
}

beforeEach(() => void (answerReducedMotion = false));

it('goes through its phases and gives up in the end', async () => {
  const { ui, pass } = start();
  act(() => void expect(ui().begin(true)).toBe(true));
  const seen = [ui().phase];
  // The sums are 599, 600, 800, 2,000 and 30,000 ms; 599 is still 'hold', and each later sum lands
  // exactly on a step.
  for (const wait of [599, 1, 200, 1200, 28_000]) {
    await pass(wait);
    seen.push(ui().phase);
  }
  expect(seen).toEqual(['hold', 'hold', 'crossfade', 'confirming', 'recovering', 'idle']);
});

it.each([
  ['pulses once the tunnel is confirmed', false],
  ['stays still for a member who wants less motion', true],
])('%s', async (_, reduced) => {
  answerReducedMotion = reduced;
  // The spy outlives a case, so calls counted in the one before are cleared.
  const pulse = jest.spyOn(Animated, 'sequence').mockClear();
  const { ui, pass } = start();
  // Lets the answer about reduced motion arrive before the resume begins.
  await pass(0);
  act(() => void ui().begin(true));
  await pass(100);
  act(() => ui().confirm());
  // Confirmed at 100 ms, the hold still lasts until 600, which leaves 500 to wait.
  await pass(499);
  expect(ui().phase).toBe('hold');
  await pass(1);
  expect(ui().phase).toBe('idle');
  expect(pulse).toHaveBeenCalledTimes(reduced ? 0 : 1);
});

it('shows a failed confirmation no earlier than after two seconds, and never after a confirmed one', async () => {
  const { ui, pass } = start();
  act(() => void ui().begin(true));
  // Too early to change the phase; the step that `begin` scheduled for 2,000 ms does it.
  act(() => ui().recover());
  expect(ui().phase).toBe('hold');
  await pass(2000);
  expect(ui().phase).toBe('recovering');

  act(() => void ui().begin(true));
  act(() => ui().confirm());
  // The confirmation has removed the scheduled steps, so nothing leads to 'recovering' any more.
  act(() => ui().recover());
  await pass(2000);
  expect(ui().phase).toBe('idle');
});

it('forgets the steps of a resume that was cancelled', async () => {
  const { ui, pass } = start();
  act(() => void ui().begin(true));
  act(() => ui().cancel());
  await pass(2000);
  expect(ui().phase).toBe('idle');
  act(() => void expect(ui().begin(false)).toBe(false));
});
