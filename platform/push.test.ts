import * as Notifications from 'expo-notifications';
import { push } from './push';

jest.mock('expo-notifications/build/DevicePushTokenAutoRegistration.fx', () => ({}));
jest.mock('expo-notifications', () => ({
  addPushTokenListener: jest.fn(() => ({ remove: jest.fn() })),
  getDevicePushTokenAsync: jest.fn(),
  getExpoPushTokenAsync: jest.fn(async ({ devicePushToken }) => ({ data: `project token of ${devicePushToken.data}` })),
}));

const own = (data: string) => ({ type: 'android', data }) as const;

it('tells of a changed token once, and not of one that was only read', async () => {
  const changed: Promise<string>[] = [];
  push?.onTokenRotated('project', (token) => void changed.push(token));
  const emit = jest.mocked(Notifications.addPushTokenListener).mock.lastCall?.[0];
  // As on a phone: reading the device's token raises the event.
  jest.mocked(Notifications.getDevicePushTokenAsync).mockImplementation(async () => {
    setImmediate(() => emit?.(own('first')));
    return own('first');
  });
  expect(await push?.projectToken('project')).toBe('project token of first');
  await new Promise((resolve) => setImmediate(resolve));
  expect(changed).toEqual([]);
  emit?.(own('second'));
  emit?.(own('second'));
  expect(await Promise.all(changed)).toEqual(['project token of second']);
  expect(Notifications.getDevicePushTokenAsync).toHaveBeenCalledTimes(1);
});
