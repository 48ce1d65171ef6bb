import { MobileResumeCoordinator } from '.';

let coordinator: MobileResumeCoordinator;
beforeEach(() => {
  jest.useFakeTimers();
  coordinator = new MobileResumeCoordinator(undefined, (work) => {
    const timer = setTimeout(work, 200);
    return () => clearTimeout(timer);
  });
});
afterEach(() => jest.useRealTimers());

test('stages open one after the other, and a name runs once a stage', async () => {
  const log: string[] = [];
  const schedule = (stage: 'immediate' | 'control_plane' | 'deferred') =>
    coordinator.schedule(stage, 'task', () => log.push(stage));
  void schedule('deferred');
  void schedule('control_plane');
  const first = schedule('immediate');
  expect(schedule('immediate')).toBe(first);
  await jest.advanceTimersByTimeAsync(0);
  expect(log).toEqual(['immediate']);
  expect(schedule('immediate')).toBe(first);
  await jest.advanceTimersByTimeAsync(1_000);
  expect(log).toEqual(['immediate', 'control_plane']);
  await jest.advanceTimersByTimeAsync(2_200);
  expect(log).toEqual(['immediate', 'control_plane', 'deferred']);
  expect(await coordinator.schedule('immediate', 'late', async () => 'at once')).toBe('at once');
  const failing = coordinator.schedule('immediate', 'failing', () => Promise.reject(new Error('no')));
  await expect(failing).rejects.toThrow('no');
});

test('a cancel settles what has not started and leaves the rest alone', async () => {
  const run = jest.fn();
  const check = () => new Promise((resolve) => setTimeout(resolve, 500, 'up'));
  const running = coordinator.schedule('immediate', 'check', check);
  const waiting = coordinator.schedule('control_plane', 'token', run, () => 'cancelled');
  const silent = coordinator.schedule('deferred', 'heavy', run);
  await jest.advanceTimersByTimeAsync(100);
  expect(coordinator.getCurrentEpochId()).toBe(1);
  coordinator.cancelPending('background');
  coordinator.cancelPending('again');
  expect(coordinator.getCurrentEpochId()).toBeNull();
  expect(await waiting).toBe('cancelled');
  expect(await silent).toBeUndefined();
  await jest.advanceTimersByTimeAsync(5_000);
  expect(await running).toBe('up');
  expect(run).not.toHaveBeenCalled();
});

test('an epoch takes tasks for 30 s; the next task then opens a new one', async () => {
  const run = jest.fn();
  void coordinator.schedule('immediate', 'check', run);
  await jest.advanceTimersByTimeAsync(30_000);
  void coordinator.schedule('immediate', 'check', run);
  expect(coordinator.getCurrentEpochId()).toBe(1);
  await jest.advanceTimersByTimeAsync(1);
  void coordinator.schedule('immediate', 'check', run);
  expect(coordinator.getCurrentEpochId()).toBe(2);
  await jest.advanceTimersByTimeAsync(0);
  expect(run).toHaveBeenCalledTimes(2);
});
