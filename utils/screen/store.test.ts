/*
 * Checks when a change reaches whom: listeners are told inside set, watchers only in a microtask,
 * which the tests let run by awaiting a resolved promise.
 */
import { createStore } from './store';

test('watchers run after the handler, in order, and see what earlier ones wrote', async () => {
  const store = createStore({ connected: false, epoch: 0 });
  const seen: string[] = [];
  store.watch((state) => state.connected, (connected) => {
    if (connected) store.set({ epoch: store.get().epoch + 1 });
  });
  store.watch((state) => state.epoch, (epoch, previous) => void seen.push(`${previous}->${epoch}`));

  store.set({ connected: true });
  store.set({ connected: true });
  expect(seen).toEqual([]);
  // In one pass the first watcher raises epoch to 1 and the second, registered later, already sees
  // it; the next pass finds nothing changed and ends.
  await Promise.resolve();
  expect(seen).toEqual(['0->1']);
});

test('a watcher that fails leaves the others at work', async () => {
  const store = createStore({ connected: false });
  const told = jest.fn();
  store.watch((state) => state.connected, () => {
    throw new Error('no such module');
  });
  store.watch((state) => state.connected, told);
  store.set({ connected: true });
  await Promise.resolve();
  expect(told).toHaveBeenCalledTimes(1);
});

test('a snapshot stays as it was, and a change of nothing tells nobody', () => {
  const store = createStore({ page: 'home' });
  const told = jest.fn();
  const stop = store.subscribe(told);
  const before = store.get();
  store.set({ page: 'home' });
  expect(told).not.toHaveBeenCalled();
  store.set({ page: 'servers' });
  stop();
  store.set({ page: 'home' });
  // Only "servers" counts: the first set changed nothing, and the last came after stop.
  expect(told).toHaveBeenCalledTimes(1);
  expect(before.page).toBe('home');
});
