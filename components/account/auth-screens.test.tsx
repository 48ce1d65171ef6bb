/*
 * Drives the sign-in, code request and reset screens through a test router, with the auth hook,
 * the VPN teardown and three member requests mocked. Each test opens a route, types and presses by
 * testID, and then lets the clock run so that promises and state updates finish before it looks.
 * What the app keeps is read from the test stores for plain values and secrets. Together the cases
 * pin down which message an answer gives, what may be tried again and where the member ends up.
 */
import { router } from 'expo-router';
import { act, fireEvent, renderRouter, screen } from 'expo-router/testing-library';
import { Text } from 'react-native';

import { useAuth } from '@/hooks/useAuth';
import { stored } from '@/tests/platform/key-value';
import { secrets } from '@/tests/platform/secure-store';
import { resetResendCooldown } from '@/utils/account/form';
import { failedResult, forgotPassword, loginMember, type MemberApiResult, resetPassword } from '@/utils/member-api';
import { closeVpnForSessionEnd } from '@/utils/session-end';

import { AuthLayout } from './AuthLayout';
import { ForgotPasswordScreen } from './ForgotPasswordScreen';
import { LoginScreen } from './LoginScreen';
import { ResetPasswordScreen } from './ResetPasswordScreen';

jest.mock('@/hooks/useAuth', () => ({ useAuth: jest.fn() }));
jest.mock('@/utils/session-end', () => ({ closeVpnForSessionEnd: jest.fn() }));
// Everything but the three requests stays real, so `failedResult` and the texts under test come
// from the module itself.
jest.mock('@/utils/member-api', () => ({
  ...jest.requireActual('@/utils/member-api'),
  forgotPassword: jest.fn(),
  loginMember: jest.fn(),
  resetPassword: jest.fn(),
}));

/**
 * Has to match the key that the login screen stores the name under.
 */
const REMEMBERED = 'veltrane.login.rememberedUsername';
const routes = {
  '(auth)/_layout': AuthLayout,
  '(auth)/login': LoginScreen,
  '(auth)/forgot-password': ForgotPasswordScreen,
  '(auth)/reset-password': ResetPasswordScreen,
  '(app)/dashboard': () => <Text>the dashboard</Text>,
};
const accepted: MemberApiResult = { ok: true, httpStatus: 200, data: {}, errorCode: null, code: 0, msg: 'ok' };
/**
 * Differs from a plain `NETWORK_ERROR` only by `neverSent`; the code request cases below rely on
 * that difference.
 */
const unsent: MemberApiResult = { ...failedResult('NETWORK_ERROR'), neverSent: true };
const signInMember = jest.fn();

/**
 * The async form of the timer call also lets promises resolve between timers, and `act` applies
 * the state updates that follow. The default of 100 ms is short enough to leave the notice in the
 * reset test standing.
 */
const settle = (ms = 100) => act(() => jest.advanceTimersByTimeAsync(ms));
const type = (testID: string, text: string) => fireEvent.changeText(screen.getByTestId(testID), text);

/**
 * Kept so that a test can ask for the path it has reached.
 */
let app: ReturnType<typeof renderRouter>;

async function open(initialUrl: string): Promise<void> {
  app = renderRouter(routes, { initialUrl });
  await settle();
}

async function press(testID: string): Promise<void> {
  fireEvent.press(screen.getByTestId(testID));
  await settle();
}

beforeEach(() => {
  jest.spyOn(console, 'log').mockImplementation();
  // The cast lets these two members pass for the whole value of the hook. Being signed out lets
  // the reset screen leave as soon as the reset is done.
  jest.mocked(useAuth).mockReturnValue({ isAuthenticated: false, signInMember } as never);
  // Drops recorded calls as well as answers, since later tests count the calls or expect none.
  jest.mocked(forgotPassword).mockReset();
  jest.mocked(resetPassword).mockReset();
  signInMember.mockReset();
  // The cooldown outlives a rendered screen, so a request in one case would otherwise hold back
  // the next.
  resetResendCooldown();
  stored.clear();
});

describe('the sign-in', () => {
  it('keeps what is typed before the remembered name is there, and remembers only an accepted name', async () => {
    stored.set(REMEMBERED, 'before');
    // Rendered without `open`, which would settle first: the typing has to come before the stored
    // name has been read.
    renderRouter(routes, { initialUrl: '/login' });
    type('login.username', 'typed');
    await settle();
    expect(screen.getByTestId('login.username')).toHaveProp('value', 'typed');
    // The name that arrives late neither replaces the typed one nor ticks the box.
    expect(screen.getByTestId('login.rememberMe')).not.toBeChecked();

    await press('login.rememberMe');
    type('login.password', ' secret ');
    // Refused just once, so the same form can be submitted again below with a different answer.
    jest.mocked(loginMember).mockResolvedValueOnce(failedResult('DEVICE_LIMIT_REACHED', 403));
    await press('login.submit');
    expect(screen.getByTestId('login.error')).toHaveAccessibleName(/进入「设置 → 账号与装置」移除不再使用的装置后重试/);
    // The box is ticked by now, yet a refused sign-in leaves the former name in place.
    expect(stored.get(REMEMBERED)).toBe('before');

    jest.mocked(loginMember).mockResolvedValue(accepted);
    // The service accepts the password, but the sign-in on the device fails. The member sees an
    // error, and the name is remembered all the same.
    signInMember.mockRejectedValue(new Error('no room'));
    await press('login.submit');
    // The blanks around the password have to arrive untouched.
    expect(loginMember).toHaveBeenLastCalledWith({ username: 'typed', password: ' secret ' });
    expect(screen.getByTestId('login.error')).toHaveAccessibleName('登录失败，请稍后再试');
    expect(stored.get(REMEMBERED)).toBe('typed');
    // Unticking forgets the name at once, without another submit.
    await press('login.rememberMe');
    expect(stored.has(REMEMBERED)).toBe(false);
  });
});

describe('the request for a code', () => {
  // Each row gives the answer, the message, whether the code cells open and whether a second press
  // sends again. The last two vary separately: a request that was cut off opens the cells and may
  // be repeated at once, while a refused one opens none and still holds the second press back.
  it.each([
    ['is accepted', accepted, undefined, true, false],
    ['never left the device', unsent, '网络异常，请检查网络后重试', false, true],
    ['was cut off', failedResult('NETWORK_ERROR'), '网络异常，请检查网络后重试', true, true],
    ['timed out', failedResult('TIMEOUT'), '网络较慢，验证码可能已发送，请先查收邮箱', true, false],
    ['came too soon', failedResult('RATE_LIMITED', 429), '操作过于频繁，请稍后再试', true, false],
    ['was refused', failedResult('HTTP_400', 400), '操作失败，请稍后再试', false, false],
    ['met a broken service', failedResult('HTTP_500', 500), '操作失败，请稍后再试', true, false],
  ])('that %s', async (_, result, message, isOpen, canRepeat) => {
    jest.mocked(forgotPassword).mockResolvedValue(result);
    await open('/forgot-password');
    type('forgot.email', ' a@b.cc ');
    await press('forgot.getCode');
    // With no error box the query gives null and the label undefined, which is what the accepted
    // row expects.
    expect(screen.queryByTestId('forgot.error')?.props['accessibilityLabel']).toBe(message);
    expect(screen.queryAllByTestId(/^forgot\.otp/)).toHaveLength(isOpen ? 6 : 0);
    // Follows the first press by only a moment, so the number of calls tells whether the wait
    // applies.
    await press('forgot.getCode');
    expect(forgotPassword).toHaveBeenCalledTimes(canRepeat ? 2 : 1);
  });

  it('refuses a full-width character in the address, and says so until the next good edit', async () => {
    await open('/forgot-password?email=a');
    // The `＠` is the full-width sign. The edit is refused as a whole, so the field keeps `a`, and
    // the hint has to survive the press that follows.
    type('forgot.email', 'a＠');
    await press('forgot.getCode');
    expect(screen.getByTestId('forgot.email')).toHaveProp('value', 'a');
    expect(screen.getByTestId('forgot.email.hint')).toBeVisible();
    type('forgot.email', 'a@');
    expect(screen.queryByTestId('forgot.email.hint')).toBeNull();
  });

  it('opens no cells for an address that was changed meanwhile', async () => {
    // Holds the resolver of the pending request, so that the test can answer after the address has
    // been edited. The empty function only fills the variable until the promise is made.
    let answer: (result: MemberApiResult) => void = () => undefined;
    jest.mocked(forgotPassword).mockReturnValue(new Promise((resolve) => (answer = resolve)));
    await open('/forgot-password');
    type('forgot.email', 'a@b.cc');
    await press('forgot.getCode');
    type('forgot.email', 'a@b.com');
    answer(accepted);
    await settle();
    expect(screen.queryByTestId('forgot.otp.0')).toBeNull();
  });
});

describe('the reset', () => {
  it('asks for good passwords first, and for a new code when the old one does not hold', async () => {
    await open('/forgot-password?email=a@b.cc');
    // Pushed on top of the code request, so that the link back has a screen to return to. The
    // route carries no code, which the last attempt runs into.
    act(() => router.push('/reset-password?email=a@b.cc'));
    // Each row mends the fault of the one before, which pins the order of the checks: `short1`
    // fails the rule although its confirmation is empty too.
    const attempts = [
      ['short1', '', '密码至少 8 位，并需包含英文和数字'],
      ['secret2026', '', '请再次输入新密码'],
      ['secret2026', 'secret2025', '两次输入的密码不一致'],
      ['secret2026', 'secret2026', '重设信息缺失，请返回重新获取验证码'],
    ] as const;
    for (const [password, confirmation, message] of attempts) {
      type('reset.newPassword', password);
      type('reset.confirmPassword', confirmation);
      await press('reset.submit');
      expect(screen.getByTestId('reset.error')).toHaveAccessibleName(message);
    }
    await press('reset.backToForgot');
    expect(app.getPathname()).toBe('/forgot-password');
    // All four attempts have to end in the check, before a request.
    expect(resetPassword).not.toHaveBeenCalled();
  });

  it('ends at the sign-in that it started from, with a passing notice, no old failure and no way back', async () => {
    jest.spyOn(console, 'warn').mockImplementation();
    // A failing teardown must stop neither the clearing of the token nor the way to the login.
    jest.mocked(closeVpnForSessionEnd).mockRejectedValueOnce(new Error('still up'));
    secrets.set('member_token', 'of the old password');
    jest.mocked(resetPassword).mockResolvedValue(accepted);
    // Leaves an error and a typed password on the login below, both of which must be gone on the
    // return while the username stays.
    jest.mocked(loginMember).mockResolvedValue(failedResult('LOGIN_INVALID', 401));
    await open('/login');
    type('login.username', 'member');
    type('login.password', 'forgotten');
    await press('login.submit');
    expect(screen.getByTestId('login.error')).toBeVisible();
    await press('login.forgotPassword');
    // Six digits, so the route passes the format check and the request goes out.
    act(() => router.push('/reset-password?email=a@b.cc&code=123456'));
    type('reset.newPassword', 'secret2026');
    type('reset.confirmPassword', 'secret2026');
    await press('reset.submit');
    expect(app.getPathname()).toBe('/login');
    // The screens above the login must have been dropped from the history, not covered by a second
    // login.
    expect(router.canGoBack()).toBe(false);
    expect(closeVpnForSessionEnd).toHaveBeenCalledWith('password_reset');
    expect(secrets.has('member_token')).toBe(false);
    expect(screen.getByTestId('login.resetToast')).toBeVisible();
    expect(screen.queryByTestId('login.error')).toBeNull();
    expect(screen.getByTestId('login.password')).toHaveProp('value', '');
    expect(screen.getByTestId('login.username')).toHaveProp('value', 'member');
    // The notice is visible right after the return and has to vanish by itself within these 3.6
    // seconds.
    await settle(3600);
    expect(screen.queryByTestId('login.resetToast')).toBeNull();
  });
});

describe('a link that gives a parameter twice', () => {
  it('leaves the address to be typed', async () => {
    // A repeated parameter reaches the route as a list. Neither value may be picked, so the field
    // starts empty and the submit asks for an address.
    await open('/forgot-password?email=a&email=b');
    await press('forgot.submit');
    expect(screen.getByTestId('forgot.email')).toHaveProp('value', '');
    expect(screen.getByTestId('forgot.error')).toHaveAccessibleName('请输入有效的邮箱地址');
  });

  it('resets no password', async () => {
    // The code and both passwords are good here, so the check gets as far as the doubled address,
    // which counts as missing.
    await open('/reset-password?email=a@b.cc&email=c@d.ee&code=123456');
    type('reset.newPassword', 'secret2026');
    type('reset.confirmPassword', 'secret2026');
    await press('reset.submit');
    expect(screen.getByTestId('reset.error')).toHaveAccessibleName('重设信息缺失，请返回重新获取验证码');
    expect(resetPassword).not.toHaveBeenCalled();
  });
});
