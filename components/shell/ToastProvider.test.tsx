/*
 * Sends notices through the global function and checks on fake timers which ones are visible, in
 * which order and for how long. The app state is changed by hand to cover the background, and the
 * mocked logger shows what is logged without a provider.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';

import { changeAppState } from '@/tests/platform/app-state';
import { logApp } from '@/utils/logger';
import { showToast } from '@/utils/notices/toast';

import { ToastProvider } from './ToastProvider';

jest.useFakeTimers();
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));
/**
 * Reads the labels in render order, so the comparisons check the stacking as well as the presence.
 */
const shown = () => screen.queryAllByRole('alert').map(({ props }) => props.accessibilityLabel as string);

it('stacks notices, and lets each leave after its own three seconds or at a tap', async () => {
  render(<ToastProvider>{null}</ToastProvider>);
  act(() => showToast('saved', 'success'));
  await pass(1000);
  act(() => showToast('saved', 'success'));
  act(() => showToast('late', 'info'));
  expect(shown()).toEqual(['saved', 'saved', 'late']);
  fireEvent.press(screen.getByText('late'));
  expect(shown()).toEqual(['saved', 'saved']);
  // The first notice came at 0 and ends at 3000 ms, which is now. Its twin came at 1000 and lasts
  // until 4000, so equal texts must not be merged or removed together.
  await pass(2000);
  expect(shown()).toEqual(['saved']);
  await pass(1000);
  expect(shown()).toEqual([]);
});

it('keeps what is said in the background until the member has come back and could read it', async () => {
  render(<ToastProvider>{null}</ToastProvider>);
  act(() => showToast('bought', 'success'));
  await pass(2900);
  act(() => changeAppState('background'));
  act(() => showToast('applied', 'success'));
  await pass(60_000);
  act(() => changeAppState('active'));
  // Both notices began a full lifetime on the return, so both are still there at 2900 ms and leave
  // together 100 ms later, although one had nearly run out before.
  await pass(2900);
  expect(shown()).toEqual(['bought', 'applied']);
  await pass(100);
  expect(shown()).toEqual([]);
});

it('logs what the member is told, even when no screen can show it', async () => {
  // The earlier tests sent notices too, and their calls would otherwise count here.
  jest.mocked(logApp).mockClear();
  showToast('no network');
  showToast('low quota', 'warning');
  expect(jest.mocked(logApp).mock.calls).toEqual([
    ['error', '[Toast] error: no network', { toast_type: 'error', toast_message: 'no network' }],
    ['warn', '[Toast] warning: low quota', { toast_type: 'warning', toast_message: 'low quota' }],
  ]);
  // The provider appears 99 ms after the notices were sent, and one millisecond later both are
  // shown in their original order.
  await pass(99);
  render(<ToastProvider>{null}</ToastProvider>);
  await pass(1);
  expect(shown()).toEqual(['no network', 'low quota']);
});
