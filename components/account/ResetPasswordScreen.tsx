/*
 * Sets a new password with the email address and code that came with the route. `check` refuses
 * bad input without a request, and `send` sorts the answer: a lost one offers the sign-in, a
 * refused code offers the way back for a new one, and a success clears what the old session left
 * here. Leaving takes a second step, as `send` only marks the reset as done and an effect goes to
 * the login once the member is no longer signed in.
 */
import { router } from 'expo-router';
import { useEffect, useRef, useState } from 'react';
import { StyleSheet, type TextInput } from 'react-native';

import { MainButton, PasswordField, TextButton } from '@/components/ui';
import { useAuth } from '@/hooks/useAuth';
import { useGoBack } from '@/hooks/useGoBack';
import { useRouteText } from '@/hooks/useRouteText';
import { devConsole } from '@/platform/console';
import { isAccountPassword, PASSWORD_RULE_MESSAGE } from '@/utils/account/form';
import { findUnanswered } from '@/utils/account/lost-answer';
import { tokenManager } from '@/utils/credentials/token-manager';
import { type MemberApiResult, resetPassword } from '@/utils/member-api';
import { closeVpnForSessionEnd } from '@/utils/session-end';

import { AccountScreen } from './AccountScreen';
import { Hero } from './Hero';
import { InfoBox } from './MessageBox';
import { SignInLink } from './SignInLink';
import { useAccountForm } from './useAccountForm';

const FAILED_MESSAGE = '重设失败，请稍后再试';

/**
 * A 422 gets its own text, and either sign of rate limiting is enough for the second; a 500, say,
 * falls through to the general message. A refused code does not get this far, since `send` handles
 * it first.
 */
function refusalMessage({ errorCode, httpStatus }: MemberApiResult): string {
  if (httpStatus === 422) return '输入有误，请检查邮箱、验证码与新密码格式';
  return httpStatus === 429 || errorCode === 'RATE_LIMITED' ? '操作过于频繁，请稍后再试' : FAILED_MESSAGE;
}

/** Nothing of the old password's sessions may stay on this device; the service has ended them already. */
async function leaveNothing(): Promise<void> {
  // A VPN that fails to close is only logged, so that the member token is cleared all the same.
  try {
    await closeVpnForSessionEnd('password_reset');
  } catch (error) {
    devConsole.warn('[VPN-116] VPN teardown failed after password reset', error);
  }
  await tokenManager.clearMemberToken();
}

export function ResetPasswordScreen() {
  const email = useRouteText('email');
  const code = useRouteText('code');
  const { isAuthenticated } = useAuth();
  const form = useAccountForm('reset');
  const passwordField = useRef<TextInput>(null);
  const confirmationField = useRef<TextInput>(null);
  // Takes the address along, so that it need not be typed again for the new code.
  const handleBackToForgot = useGoBack({ pathname: '/(auth)/forgot-password', params: email ? { email } : {} });
  const [password, setPassword] = useState('');
  const [confirmation, setConfirmation] = useState('');
  // Which link stands below the error, if one does.
  const [wayOn, setWayOn] = useState<'new-code' | 'sign-in' | null>(null);
  const [isReset, setReset] = useState(false);

  useEffect(() => {
    // Until the session has ended, the sign-in would lead a signed-in member back to the dashboard.
    if (!isReset || isAuthenticated) return;
    // Returns to a login that is already in the stack instead of pushing a second one, which also
    // drops this form from the history.
    router.dismissTo({ pathname: '/(auth)/login', params: { notice: 'password-reset-success' } });
  }, [isReset, isAuthenticated]);

  // Returns false so that `check` can end with it directly.
  function demandNewCode(text: string): false {
    form.show(text);
    setWayOn('new-code');
    return false;
  }

  // Judges first what can be mended on this screen, then the route values, which only a new code
  // can mend.
  function check(): boolean {
    if (!isAccountPassword(password)) return form.demand(PASSWORD_RULE_MESSAGE, passwordField);
    if (confirmation === '') return form.demand('请再次输入新密码', confirmationField);
    if (confirmation !== password) return form.demand('两次输入的密码不一致', confirmationField);
    if (!email || !code) return demandNewCode('重设信息缺失，请返回重新获取验证码');
    // Exactly six ASCII digits pass: `123456` does, while `12345` and `12345a` lead to the
    // new-code link without a request.
    return /^[0-9]{6}$/.test(code) || demandNewCode('验证码格式有误，请返回重新获取验证码');
  }

  async function send(): Promise<void> {
    setWayOn(null);
    const result = await resetPassword(email ?? '', code ?? '', password);
    // Comes before the refusals, because a reset without an answer may have taken effect, and then
    // the new password is the one to try.
    if (findUnanswered({ username: '', email: email ?? '', code: code ?? '' }, result)) {
      form.show('密码可能已更新，请先用新密码登录');
      return setWayOn('sign-in');
    }
    // `void` drops the false that is meant for `check`.
    if (result.errorCode === 'RESET_CODE_INVALID') return void demandNewCode('验证码无效或已失效');
    if (!result.ok) return form.show(refusalMessage(result));
    await leaveNothing();
    // The effect waits for `isAuthenticated` to be false, so a member who is signed in has to be
    // signed out as well before the screen can leave.
    if (isAuthenticated) await tokenManager.clearTokenAndNotify();
    setReset(true);
  }

  // Stays busy after a success, and `handleSubmit` does nothing then, so the used code is not sent
  // again while the effect waits.
  const isBusy = form.isBusy || isReset;
  const handleSubmit = () => (isReset ? undefined : form.submit(check, send, FAILED_MESSAGE));

  return (
    <AccountScreen name="reset" onBack={useGoBack('/(auth)/forgot-password')} title="重设密码">
      <Hero size="small" subtitle="请输入新密码并再次确认" title="设置新密码" />
      <PasswordField
        {...form.field(passwordField, setPassword)}
        autoComplete="new-password"
        label="新密码"
        onSubmitEditing={() => confirmationField.current?.focus()}
        placeholder="请输入新密码"
        returnKeyType="next"
        secretName="新密码"
        testID="reset.newPassword"
        value={password}
      />
      <PasswordField
        {...form.field(confirmationField, setConfirmation)}
        autoComplete="new-password"
        label="确认密码"
        onSubmitEditing={handleSubmit}
        placeholder="请再次输入新密码"
        returnKeyType="done"
        secretName="确认密码"
        testID="reset.confirmPassword"
        value={confirmation}
      />
      {form.errorAt()}
      {wayOn === 'sign-in' && <SignInLink name="reset" />}
      {wayOn === 'new-code' && (
        <TextButton
          accessibilityLabel="返回上一步"
          label="返回上一步，重新获取验证码"
          labelStyle={styles.link}
          onPress={handleBackToForgot}
          testID="reset.backToForgot"
        />
      )}
      <MainButton busy={isBusy} label="确认重设" onPress={handleSubmit} testID="reset.submit" />
      <InfoBox text={PASSWORD_RULE_MESSAGE} />
    </AccountScreen>
  );
}

const styles = StyleSheet.create({
  link: { textDecorationLine: 'underline' },
});
