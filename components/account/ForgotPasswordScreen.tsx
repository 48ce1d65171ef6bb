/*
 * Has a reset code mailed to an address and carries both on to the reset screen. `useEmailCode`
 * makes the request and uses `judge` to read the reply, and the cells appear once a code counts as
 * sent. The code is not tried against the service here; a refusal comes from the next screen,
 * which can lead back to this one.
 */
import { router, useFocusEffect } from 'expo-router';
import { useCallback } from 'react';

import { MainButton } from '@/components/ui';
import { useGoBack } from '@/hooks/useGoBack';
import { useRouteText } from '@/hooks/useRouteText';
import {
  forgotPassword,
  type MemberApiResult,
  memberErrorMessage,
  TIMEOUT_CODE_SENT_MESSAGE,
} from '@/utils/member-api';

import { AccountScreen } from './AccountScreen';
import { CodeArea } from './CodeArea';
import { EmailField } from './EmailField';
import { Hero } from './Hero';
import { InfoBox } from './MessageBox';
import { useAccountForm } from './useAccountForm';
import { useEmailCode } from './useEmailCode';

/** The service does not tell whether an address has an account, so only a refused address keeps the cells closed. */
function judge({ ok, errorCode, httpStatus, neverSent }: MemberApiResult) {
  if (ok) return { message: null, isSent: true };
  // The mail may be on its way although the answer got lost, so only a request that surely never
  // left counts as unsent.
  if (errorCode === 'NETWORK_ERROR') return { message: '网络异常，请检查网络后重试', isSent: !neverSent };
  if (errorCode === 'TIMEOUT') return { message: TIMEOUT_CODE_SENT_MESSAGE, isSent: true };
  // Must stand before the last line, which would take a 429 as sent.
  if (httpStatus === 429 || errorCode === 'RATE_LIMITED') return { message: '操作过于频繁，请稍后再试', isSent: false };
  // A 400 or 404 keeps the cells closed, while a 500 opens them.
  return { message: memberErrorMessage(errorCode, httpStatus), isSent: httpStatus !== 400 && httpStatus !== 404 };
}

export function ForgotPasswordScreen() {
  const initialEmail = useRouteText('email') ?? '';
  const form = useAccountForm('forgot');
  const emailCode = useEmailCode({
    form,
    flow: 'forgot-password',
    initialEmail,
    request: forgotPassword,
    judge,
    dropsOldCode: true,
  });
  // Taken out because the effect below must depend on these two functions alone. With the whole
  // objects as dependencies it would run again whenever they change, and wipe digits while they
  // are typed.
  const { clear } = form;
  const { clearCode } = emailCode;

  // A code that leads back here from the next screen was refused there.
  useFocusEffect(
    useCallback(() => {
      clear();
      clearCode();
    }, [clear, clearCode]),
  );

  function handleSubmit() {
    form.clear();
    if (!emailCode.check()) return;
    const { email, cells } = emailCode;
    // `navigate` leaves this screen below the next one, so the way back finds the address still
    // filled in. The cells are joined as text, which keeps a leading zero.
    router.navigate({ pathname: '/(auth)/reset-password', params: { email: email.trim(), code: cells.join('') } });
  }

  return (
    <AccountScreen name="forgot" onBack={useGoBack('/(auth)/login')} title="忘记密码">
      <Hero size="small" subtitle="请输入绑定邮箱并获取验证码" title="重设密码" />
      <EmailField emailCode={emailCode} form={form} placeholder="请输入绑定邮箱" />
      {emailCode.sent && (
        <CodeArea emailCode={emailCode} form={form} message="验证码将发送至绑定邮箱，请检查收件箱与垃圾邮件" />
      )}
      {form.errorAt()}
      <MainButton label="下一步" onPress={handleSubmit} testID="forgot.submit" />
      <InfoBox text="请检查邮箱收件箱与垃圾邮件" />
    </AccountScreen>
  );
}
