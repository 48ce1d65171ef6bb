/*
 * Runs `push` against a mocked notification library whose last tap and received-listener live in
 * `mockLibrary`, so that a test can play the phone's side. One test follows a device token from
 * its first reading to a change, the other a notification from its arrival to the tap that starts
 * the app.
 */
import * as Notifications from 'expo-notifications';
import { push } from './push';

jest.mock('expo-notifications/build/DevicePushTokenAutoRegistration.fx', () => ({}));
const mockLibrary: { lastTap: unknown; tellReceived?: (notification: object) => void } = { lastTap: null };
jest.mock('expo-notifications', () => ({
  addNotificationResponseReceivedListener: () => ({ remove: jest.fn() }),
  getLastNotificationResponse: () => mockLibrary.lastTap,
  clearLastNotificationResponse: () => void (mockLibrary.lastTap = null),
  addNotificationReceivedListener: (listener: (notification: object) => void) => {
    mockLibrary.tellReceived = listener;
    return { remove: jest.fn() };
  },
  addPushTokenListener: jest.fn(() => ({ remove: jest.fn() })),
  getDevicePushTokenAsync: jest.fn(),
  getExpoPushTokenAsync: jest.fn(async ({ devicePushToken }) => ({ data: `project token of ${devicePushToken.data}` })),
}));

const own = (data: string) => ({ type: 'android', data }) as const;

it('tells of a changed token once, and not of one that was only read', async () => {
  const changed: Promise<string>[] = [];
  push?.onTokenRotated('project', ({ askProjectToken }) => void changed.push(askProjectToken()));
  const emit = jest.mocked(Notifications.addPushTokenListener).mock.lastCall?.[0];
  // As on a phone: reading the device's token raises the event.
  jest.mocked(Notifications.getDevicePushTokenAsync).mockImplementation(async () => {
    // Raised only after the reading has resolved, so `projectToken` has already noted 'first' and
    // the listener drops the event.
    setImmediate(() => emit?.(own('first')));
    return own('first');
  });
  expect(await push?.projectToken('project')).toBe('project token of first');
  await new Promise((resolve) => setImmediate(resolve));
  expect(changed).toEqual([]);
  emit?.(own('second'));
  // The repeat is dropped, because the call before it made 'second' the token seen last.
  emit?.(own('second'));
  expect(await Promise.all(changed)).toEqual(['project token of second']);
  expect(Notifications.getDevicePushTokenAsync).toHaveBeenCalledTimes(1);
});

it('tells what a notification carries: when it comes, and once more when its tap has started the app', async () => {
  const data = { type: 'member_session_revoked' };
  const notification = { request: { content: { data } } };
  const told = jest.fn();
  push?.onReceived(told);
  mockLibrary.tellReceived?.(notification);
  expect(told.mock.calls).toEqual([[data]]);

  mockLibrary.lastTap = { notification };
  const screens = [jest.fn(), jest.fn()];
  for (const screen of screens) {
    const stop = push?.onTapped(screen);
    // The tap that started the app is looked up in a microtask, so the listener must stay
    // subscribed until that has run. The first screen clears the tap, which leaves nothing for the
    // second.
    await Promise.resolve();
    stop?.();
  }
  expect(screens.map(({ mock }) => mock.calls)).toEqual([[[data]], []]);
});
