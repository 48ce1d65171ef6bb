import type { TimerWindowModule } from '@/platform/native-modules';
import { createTimerWindowController } from './controller';

function setUp(native: TimerWindowModule | null) {
  const log: unknown[] = [];
  const controller = createTimerWindowController({
    native: () => native,
    isForeground: () => false,
    onBackground: () => () => undefined,
    now: () => 0,
    log: (message, data) => log.push([message, data]),
    schedule: (job) => job(),
  });
  return { ...controller, log };
}

test('a wake that falls due reaches its one owner', async () => {
  const ackHeadlessTick = jest.fn(async () => undefined);
  const { claimRenewWake, ownsRenewWake, releaseRenewWake, onHeadlessTaskStart, log } = setUp({ ackHeadlessTick });
  const [first, second] = [{}, {}];
  const handler = jest.fn(() => Promise.reject(new Error('no ticket')));
  expect([claimRenewWake(first, jest.fn()), claimRenewWake(first, jest.fn())]).toEqual([false, false]);
  expect(claimRenewWake(second, handler)).toBe(true);
  expect([releaseRenewWake(first), ownsRenewWake(second)]).toEqual([false, true]);

  onHeadlessTaskStart({ reason: 'renew', seq: 3, fireAtMs: 500 });
  await Promise.resolve();
  expect(ackHeadlessTick).toHaveBeenCalledWith(3, 0);
  expect(handler).toHaveBeenCalledWith(500);
  onHeadlessTaskStart('nonsense');
  expect(handler).toHaveBeenCalledTimes(1);
  expect(releaseRenewWake(second)).toBe(true);
  onHeadlessTaskStart({ seq: 4, fireAtMs: 900 });
  expect(log).toEqual([
    ['[TIMERWIN] headless_tick reason=renew delayMs=0', { seq: 3 }],
    ['[RENEWWAKE] handler_failed', { fireAtMs: 500, err: 'no ticket' }],
    ['[TIMERWIN] headless_tick reason=unknown delayMs=0', { seq: -1 }],
    ['[TIMERWIN] headless_tick reason=unknown delayMs=0', { seq: 4 }],
    ['[RENEWWAKE] no_owner', { fireAtMs: 900, seq: 4 }],
  ]);
});

test('arming and cancelling a wake never fail their caller', async () => {
  const fails = jest.fn(() => Promise.reject(new Error('denied')));
  const { scheduleRenewWake, cancelRenewWake, log } = setUp({ scheduleRenewWake: fails, cancelRenewWake: fails });
  scheduleRenewWake(Number.NaN);
  scheduleRenewWake(500);
  cancelRenewWake('user_stop');
  await Promise.resolve();
  expect(fails.mock.calls).toEqual([[500], ['user_stop']]);
  expect(log).toEqual([['[RENEWWAKE] schedule_failed', { fireAtMs: 500, err: 'denied' }]]);
  const without = setUp(null);
  without.scheduleRenewWake(500);
  without.openTimerWindow('refresh', 1).close();
  without.onHeadlessTaskStart({ fireAtMs: 1 });
  expect(without.log).toEqual([]);
});
