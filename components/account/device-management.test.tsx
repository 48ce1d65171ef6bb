/*
 * Drives the device screen through a test router while sign-in state and the three account calls
 * are mocked. The defaults are set before each test, a test overrides what it needs, then `open`
 * renders the screen and `press` taps a button, both waiting for the replies. Removal times live
 * in a module-level map in `useDevices`, so they outlast an unmount and can reach from one test
 * into the next.
 */
import { act, fireEvent, renderRouter, screen } from 'expo-router/testing-library';

import { ANSWER_LAG_MS } from '@/settings/backend';
import { useAuth } from '@/hooks/useAuth';
import { failedResult, getAccountProfile, getDevices, type MemberApiResult, removeDevice } from '@/utils/member-api';

import { DeviceManagementScreen } from './DeviceManagementScreen';

jest.mock('@/hooks/useAuth', () => ({ useAuth: jest.fn() }));
// Hands over a fixed token with no retry, which is why the removal checks expect 'token' as the
// first argument.
jest.mock('@/utils/member-auth-retry', () => ({
  callWithMemberAuth: (call: (token: string) => Promise<unknown>) => call('token'),
}));
// The rest of the module stays real, so `failedResult` builds the same results as in the app.
jest.mock('@/utils/member-api', () => ({
  ...jest.requireActual('@/utils/member-api'),
  getAccountProfile: jest.fn(),
  getDevices: jest.fn(),
  removeDevice: jest.fn(),
}));

const reply = (data: unknown): MemberApiResult => ({ ok: true, httpStatus: 200, data, errorCode: null, code: 0, msg: 'ok' });
const broken = failedResult('HTTP_500', 500);
const own = { authorizationId: 'own', displayName: 'Phone', currentDevice: true, status: 'active' };
/**
 * The text 'true' is not the boolean, so this device must not count as the current one. Without a
 * display name it is called by its masked id.
 */
const nameless = { authorizationId: 'other', deviceId: 'ABCDEFGHIJKL', currentDevice: 'true' };
const signOut = jest.fn();

/**
 * Moving the fake clock by zero runs what is already due and lets the mocked promises resolve,
 * inside `act` so that React applies the updates.
 */
const settle = () => act(() => jest.advanceTimersByTimeAsync(0));

async function open(): Promise<void> {
  renderRouter({ 'device-management': DeviceManagementScreen }, { initialUrl: '/device-management' });
  await settle();
}

async function press(name: string): Promise<void> {
  fireEvent.press(screen.getByRole('button', { name }));
  await settle();
}

beforeEach(() => {
  jest.spyOn(console, 'log').mockImplementation();
  jest.mocked(useAuth).mockReturnValue({ signOut } as never);
  // The profile fails by default, so the tests show that the list does not depend on it.
  jest.mocked(getAccountProfile).mockResolvedValue(broken);
  jest.mocked(getDevices).mockResolvedValue(reply([own, { ...own, status: 'revoked' }, nameless, 'nonsense']));
});

it('lists the devices that may use the account, though the profile cannot be read', async () => {
  await open();
  // Of four entries, the revoked one and the bare text are dropped, which leaves two.
  expect(screen.getByText('2 / 3')).toBeVisible();
  expect(screen.getAllByText('当前装置')).toHaveLength(1);
  // Once as the name and once as the id: twelve characters shrink to the first four and the last
  // four.
  expect(screen.getAllByText('ABCD••••IJKL')).toHaveLength(2);
  expect(screen.getByText('加载失败')).toBeVisible();
  jest.mocked(getAccountProfile).mockResolvedValue(reply({ username: 'member', email: null }));
  await press('重新载入账号信息');
  expect(screen.getByText('member')).toBeVisible();
  expect(screen.queryByText('邮箱：')).toBeNull();
});

it('shows a device whose id and time are numbers, and removes it', async () => {
  // Month 2 is March, in local time. The milliseconds lie above 1e11 and are taken as they are;
  // the same moment divided by 1000 lies below and is multiplied back, so both rows read alike.
  const seen = new Date(2026, 2, 7, 9, 5).getTime();
  const counted = { ...own, authorizationId: 7, currentDevice: false };
  jest.mocked(getDevices).mockResolvedValue(
    reply([
      { ...counted, lastSeenAt: seen },
      { ...counted, authorizationId: 8, displayName: 'Tablet', lastSeenAt: seen / 1000 },
    ]),
  );
  jest.mocked(removeDevice).mockResolvedValue(reply(null));
  await open();
  expect(screen.getAllByText('2026-03-07 09:05')).toHaveLength(2);
  await press('移除 Phone');
  await press('确认移除');
  // The numeric id 7 has become text on its way through `readDevices`.
  expect(removeDevice).toHaveBeenLastCalledWith('token', '7');
});

it('leaves out a device that it has removed, for as long as the service may still list it', async () => {
  // An id of its own, as the noted removal would otherwise hide `other` from later tests.
  const gone = { ...nameless, authorizationId: 'gone' };
  jest.mocked(getDevices).mockImplementation(async () => reply([own, gone]));
  jest.mocked(removeDevice).mockResolvedValue(reply(null));
  await open();
  await press('移除 ABCD••••IJKL');
  await press('确认移除');
  expect(screen.getByText('1 / 3')).toBeVisible();
  expect(screen.queryByRole('button', { name: '移除 ABCD••••IJKL' })).toBeNull();
  // A fresh mount loads the list again, and the mock still returns the removed device; only the
  // noted time keeps it out.
  screen.unmount();
  await open();
  expect(screen.getByText('1 / 3')).toBeVisible();
  screen.unmount();
  // Once the lag has passed the note no longer counts, and a device that the service still lists
  // is shown again.
  jest.setSystemTime(Date.now() + ANSWER_LAG_MS);
  await open();
  expect(screen.getByText('2 / 3')).toBeVisible();
});

// A refusal settles that the device is still there, so nothing is reloaded. After a network error
// the outcome is unknown, so the list is fetched once more.
it.each([
  ['could not be removed, and keeps the list', { ...failedResult('HTTP_403', 403), code: 403 }, '移除失败，请稍后重试。', 0],
  ['may be removed, and looks', failedResult('NETWORK_ERROR'), '网络异常，装置可能已移除。', 1],
])('says that a device %s', async (_, result, message, furtherLoads) => {
  jest.mocked(removeDevice).mockResolvedValue(result);
  await open();
  // Opening has already loaded the list, so only the calls after this point are compared.
  const loads = jest.mocked(getDevices).mock.calls.length;
  await press('移除 ABCD••••IJKL');
  await press('确认移除');
  expect(screen.getByTestId('toast.message')).toHaveAccessibleName(message);
  expect(getDevices).toHaveBeenCalledTimes(loads + furtherLoads);
  expect(removeDevice).toHaveBeenLastCalledWith('token', 'other');
});

it('tells when this device was removed but could not be signed out', async () => {
  jest.mocked(removeDevice).mockResolvedValue(reply(null));
  // The removal itself succeeds; only the sign-out that follows it rejects. The dialog must close
  // all the same.
  signOut.mockRejectedValue(new Error('the tunnel is up'));
  await open();
  await press('移除 Phone');
  expect(screen.getByText('移除当前装置？')).toBeVisible();
  await press('确认移除');
  expect(screen.getByTestId('toast.message')).toHaveAccessibleName('退出登录失败，请稍后重试');
  expect(screen.queryByText('移除当前装置？')).toBeNull();
});

it('offers another try and the sign-out when there is no list', async () => {
  // Only the first load fails; the retry falls back to the default list.
  jest.mocked(getDevices).mockResolvedValueOnce(broken);
  await open();
  expect(screen.getByRole('button', { name: '退出登录' })).toBeEnabled();
  await press('重新加载');
  expect(screen.getByText('2 / 3')).toBeVisible();
});
