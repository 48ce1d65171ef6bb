/*
 * Takes the switch flag twice in a row and checks who may release it, with a throwing listener
 * registered first to show that the next one is still called.
 */
import {
  acquireConnectionSwitchState,
  isConnectionSwitchInFlight,
  releaseConnectionSwitchState,
  subscribeConnectionSwitchState,
} from './connection-switch';

test('only the latest holder releases the flag, and listeners hear every change', () => {
  const heard: boolean[] = [];
  const unsubscribe = [
    subscribeConnectionSwitchState(() => {
      throw new Error('broken listener');
    }),
    subscribeConnectionSwitchState((inFlight) => heard.push(inFlight)),
  ];
  const first = acquireConnectionSwitchState();
  const second = acquireConnectionSwitchState();
  expect(releaseConnectionSwitchState(first)).toBe(false);
  expect(isConnectionSwitchInFlight()).toBe(true);
  expect(releaseConnectionSwitchState(second)).toBe(true);
  expect(releaseConnectionSwitchState(second)).toBe(false);
  // The second acquire is heard though the flag was already true; the refused releases are not.
  expect(heard).toEqual([true, true, false]);
  unsubscribe.forEach((stop) => stop());
  releaseConnectionSwitchState(acquireConnectionSwitchState());
  expect(heard).toHaveLength(3);
});
