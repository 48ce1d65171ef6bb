/*
 * Checks how replies are recognised as a revoked device or a terminated account, and how a forced
 * sign-out clears the tokens and tells the member. The alert is a mock whose promise the tests
 * hold open or reject, as if the member had yet to close it or it could not be shown. The token
 * manager is shared between the tests, so each sign-out test first sets a member token; without a
 * session handleDeviceSessionRevoked returns before the alert.
 */
import { tokenManager } from '@/utils/credentials/token-manager';
import { hasPromptScreen, showBrandedAlert } from '@/utils/notices/prompt';
import { handleDeviceSessionRevoked, isDeviceSessionRevoked, legacyAccountTerminatedCode, repeatSignOutNotice } from '.';

jest.mock('@/utils/notices/prompt', () => ({ hasPromptScreen: jest.fn(() => true), showBrandedAlert: jest.fn() }));

const alert = jest.mocked(showBrandedAlert);

it.each([
  [{ errorCode: 'DEVICE_SESSION_REVOKED' }, true],
  [{ code: 401, data: { errorCode: 'DEVICE_SESSION_REVOKED' } }, true],
  ['DEVICE_SESSION_REVOKED', false],
  [null, false],
])('recognises a revoked device in %p: %p', (value, revoked) => expect(isDeviceSessionRevoked(value)).toBe(revoked));

// A string in the outer errorCode decides alone, so 'OTHER' gives null despite the nested code.
// The number 5 is no string, so there the nested code is read.
it.each([
  [{ errorCode: 5, data: { errorCode: 'ACCOUNT_BANNED' } }, 'ACCOUNT_BANNED'],
  [{ errorCode: 'OTHER', data: { errorCode: 'ACCOUNT_BANNED' } }, null],
])('recognises a terminated account in %p: %p', (value, code) => expect(legacyAccountTerminatedCode(value)).toBe(code));

it('signs out once, with one alert, however many signals come', async () => {
  let close = () => {};
  alert.mockReturnValue(new Promise((resolve) => void (close = resolve)));
  const told = jest.fn();
  tokenManager.onTokenExpired(told);
  await tokenManager.setMemberToken('member');

  const signals = ['a', 'b', 'c'].map((source) => handleDeviceSessionRevoked(source, { title: ' ', sessionEndReason: 'revoked' }));
  // The alert comes only after the tokens have been read and cleared, so the loop yields until
  // then. The next signal must find the sign-out still running to join it.
  while (alert.mock.calls.length === 0) await Promise.resolve();
  signals.push(handleDeviceSessionRevoked('while the alert is up'));
  close();
  await Promise.all(signals);

  expect(await tokenManager.getMemberToken()).toBeNull();
  expect(told.mock.calls).toEqual([['revoked']]);
  // No token is left, so this signal ends before the alert and the count stays at one.
  await handleDeviceSessionRevoked('after the sign-out');
  expect(alert.mock.calls).toEqual([
    [{ title: '登录已失效', message: '账号已失效，请重新登录', iconName: 'error-outline' }],
  ]);
});

it('tells of a sign-out without a screen on each next one, until the member has closed the alert there', async () => {
  alert.mockReset();
  // The sign-out uses up the first false and the first repeat the second, so both keep the notice.
  // The second repeat sees a screen and removes it, and the third finds nothing: 1 + 1 + 1 alerts.
  jest.mocked(hasPromptScreen).mockReturnValueOnce(false).mockReturnValueOnce(false);
  await tokenManager.setMemberToken('member');
  await handleDeviceSessionRevoked('in the pocket', { message: 'gone' });
  for (let screens = 0; screens < 3; screens += 1) await repeatSignOutNotice();
  const notice = [{ title: '登录已失效', message: 'gone', iconName: 'error-outline' }];
  expect(alert.mock.calls).toEqual([notice, notice, notice]);
});

it('leaves it to a running sign-out to tell of itself', async () => {
  alert.mockReset();
  let close = () => {};
  alert.mockReturnValue(new Promise((resolve) => void (close = resolve)));
  await tokenManager.setMemberToken('member');
  const signOut = handleDeviceSessionRevoked('a');
  while (alert.mock.calls.length === 0) await Promise.resolve();
  await repeatSignOutNotice();
  close();
  await signOut;
  expect(alert).toHaveBeenCalledTimes(1);
});

it('does not fail its caller when the alert cannot be shown', async () => {
  alert.mockRejectedValueOnce(new Error('no screen'));
  await tokenManager.setMemberToken('member');
  await expect(handleDeviceSessionRevoked('a')).resolves.toBeUndefined();
});
