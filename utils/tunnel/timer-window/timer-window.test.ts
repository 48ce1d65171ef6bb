import { changeAppState } from '@/tests/platform/app-state';
import { native } from '@/tests/platform/native-modules';
import { logApp } from '@/utils/logger';
import { closeAllTimerWindows, decideRenewWake, openTimerWindow, withTimerWindow } from '.';
import { createTimerWindowController } from './controller';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const calls: unknown[][] = [];
const record =
  (name: string, answer?: () => unknown) =>
  async (...args: unknown[]) => {
    calls.push([name, ...args]);
    return answer?.();
  };
const lines = () => jest.mocked(logApp).mock.calls.map(([, message, data]) => [message, data]);
const settle = () => jest.advanceTimersByTimeAsync(0);

beforeEach(() => {
  jest.useFakeTimers();
  jest.mocked(logApp).mockClear();
  calls.length = 0;
  native.timerWindow = {
    openTimerWindow: record('open', () => 7),
    closeTimerWindow: record('close'),
    closeAllTimerWindows: record('closeAll'),
    ackTimerWindowTick: record('tick', () => Promise.reject(new Error('no ear'))),
  };
  changeAppState('background');
});
afterEach(() => {
  closeAllTimerWindows('test');
  jest.useRealTimers();
});

test('a window holds the work in the background and is closed once', async () => {
  const context = () => ({ latch: true });
  await withTimerWindow('refresh', 420_000, () => settle(), context);
  expect(calls).toEqual([
    ['open', 'refresh', 420_000],
    ['tick', 7, 0],
    ['close', 7, 'done'],
  ]);
  expect(lines()).toEqual([['[TIMERWIN] tick_ok', { reason: 'refresh', id: 7, delayMs: 0, latch: true }]]);
});

test('opened in the foreground it waits for the background', async () => {
  changeAppState('active');
  const dropped = openTimerWindow('dropped', 1);
  const kept = openTimerWindow('kept', 2);
  dropped.close();
  expect(calls).toEqual([]);
  changeAppState('inactive');
  changeAppState('background');
  await settle();
  expect(calls).toEqual([
    ['open', 'kept', 2],
    ['tick', 7, 0],
  ]);
  expect(lines()).toContainEqual(['[TIMERWIN] late_open', { reason: 'kept', id: 7, sinceRequestMs: 0 }]);
  kept.close('cancelled');
  kept.close('again');
  expect(calls.slice(2)).toEqual([['close', 7, 'cancelled']]);
});

test('closed before the native answer, it is closed when that comes', async () => {
  openTimerWindow('short', 1).close('cancelled');
  await settle();
  expect(calls).toEqual([
    ['open', 'short', 1],
    ['close', 7, 'cancelled'],
  ]);
});

test.each([
  [2_000, 0, 'tick_ok', { delayMs: 2_000 }],
  [2_001, 0, 'tick_missing', { firedLateMs: 2_001, detectedAt: 'late_tick' }],
  [null, 2_000, 'tick_missing', { heldMs: 2_000, detectedAt: 'close' }],
])('first timer after %s ms, closed after %i ms: %s', async (tickAfter, closeAfter, event, data) => {
  let now = 0;
  const jobs: (() => void)[] = [];
  const log = jest.fn();
  const device = { native: () => native.timerWindow, isForeground: () => false, onBackground: () => () => undefined };
  const controller = createTimerWindowController({ ...device, now: () => now, log, schedule: (job) => jobs.push(job) });
  const handle = controller.openTimerWindow('refresh', 1);
  await settle();
  now = tickAfter ?? closeAfter;
  if (tickAfter !== null) jobs.forEach((job) => job());
  handle.close();
  jobs.forEach((job) => job());
  expect(log.mock.calls).toEqual([[`[TIMERWIN] ${event}`, { reason: 'refresh', id: 7, ...data }]]);
});

test.each([
  ['refused in the foreground', () => -1, ['[TIMERWIN] skipped_foreground', { reason: 'refresh', source: 'native' }]],
  ['refused otherwise', () => -2, undefined],
  ['no number', () => 'seven', undefined],
  [
    'a failure',
    () => Promise.reject(new Error('gone')),
    ['[TIMERWIN] open_failed', { reason: 'refresh', err: 'gone' }],
  ],
])('a native open that answers %s leaves no window', async (_, answer, line) => {
  native.timerWindow = { ...native.timerWindow, openTimerWindow: record('open', answer) };
  const handle = openTimerWindow('refresh', 1);
  await settle();
  handle.close();
  expect(calls).toEqual([['open', 'refresh', 1]]);
  expect(lines()).toEqual(line ? [line] : []);
});

test('closing all reaches every open window, then the native side', async () => {
  openTimerWindow('a', 1);
  openTimerWindow('b', 1);
  await settle();
  calls.length = 0;
  closeAllTimerWindows('renewed');
  expect(calls).toEqual([
    ['close', 7, 'renewed'],
    ['close', 7, 'renewed'],
    ['closeAll', 'renewed'],
  ]);
});

test.each([
  [1_000, true, { action: 'fire', delayMs: 0 }],
  [15_000, true, { action: 'fire', delayMs: 0 }],
  [15_001, true, { action: 'rearm', delayMs: 5_001 }],
  [1_000, false, { action: 'skip', delayMs: 0 }],
  [null, true, { action: 'skip', delayMs: 0 }],
])('a renewal due at %s, connected %s', (dueAt, connected, decision) => {
  expect(decideRenewWake(dueAt, 10_000, connected)).toEqual(decision);
});
