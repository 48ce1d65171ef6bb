/*
 * Collects a username, a confirmed email address and a password typed twice, creates the account
 * and signs the member in at once. A submit hands `check` and `send` to the form hook, which also
 * shows the messages and tells whether it is busy. The address, the code cells and the state of
 * the sent code live in the email code hook, which this screen reads for its layout and for the
 * request. When the account may exist but the sign-in did not follow, a link to the login takes
 * the place of a plain failure.
 */
import { router } from 'expo-router';
import { useRef, useState } from 'react';
import { type TextInput } from 'react-native';

import { FieldBox, MainButton, PasswordField } from '@/components/ui';
import { useAuth } from '@/hooks/useAuth';
import { useGoBack } from '@/hooks/useGoBack';
import {
  isAccountPassword,
  maskEmail,
  PASSWORD_RULE_MESSAGE,
  USERNAME_INVALID_MESSAGE,
  validateUsername,
} from '@/utils/account/form';
import { findUnanswered } from '@/utils/account/lost-answer';
import { brandDisplayName } from '@/utils/brand';
import {
  isAnswerLost,
  type MemberApiResult,
  memberErrorMessage,
  registerMember,
  requestEmailCode,
  TIMEOUT_CODE_SENT_MESSAGE,
} from '@/utils/member-api';

import { AccountScreen } from './AccountScreen';
import { CodeArea } from './CodeArea';
import { EmailField } from './EmailField';
import { Hero } from './Hero';
import { RuleHint } from './RuleHint';
import { SignInLink } from './SignInLink';
import { type FieldRef, useAccountForm } from './useAccountForm';
import { useEmailCode } from './useEmailCode';

/**
 * Turns the answer to a code request into a message and a verdict on whether the code counts as
 * sent. The two are independent: a timeout gives a message and still counts as sent, and for other
 * failures `isAnswerLost` decides.
 */
function judge(result: MemberApiResult) {
  const { ok, errorCode, httpStatus } = result;
  if (ok) return { message: null, isSent: true };
  if (errorCode === 'TIMEOUT') return { message: TIMEOUT_CODE_SENT_MESSAGE, isSent: true };
  return { message: memberErrorMessage(errorCode, httpStatus), isSent: isAnswerLost(result) };
}

export function RegisterScreen() {
  const { signInMember } = useAuth();
  const form = useAccountForm('register');
  const emailCode = useEmailCode({ form, flow: 'register', request: requestEmailCode, judge });
  const nameField = useRef<TextInput>(null);
  const passwordField = useRef<TextInput>(null);
  const confirmationField = useRef<TextInput>(null);
  const [username, setUsername] = useState('');
  const [password, setPassword] = useState('');
  const [confirmation, setConfirmation] = useState('');
  /** The name of the account that may be there already. */
  const [madeFor, setMadeFor] = useState<string | null>(null);
  const { sent, emailField, firstCell } = emailCode;

  /** The field that a refusal is about. */
  const fieldOf = new Map<string | null, FieldRef>([
    ['MEMBER_USERNAME_ALREADY_REGISTERED', nameField],
    ['MEMBER_EMAIL_ALREADY_REGISTERED', emailField],
    ['MEMBER_EMAIL_VERIFICATION_INVALID', firstCell],
  ]);

  // Goes through the fields from top to bottom and stops at the first fault, so a bad username
  // together with a weak password is answered with the username alone. When `emailCode.check()`
  // fails, nothing is added here.
  function check(): boolean {
    const fault = validateUsername(username);
    // No request has been made yet, hence the status 0.
    if (fault) return form.demand(memberErrorMessage(fault, 0), nameField);
    if (!emailCode.check()) return false;
    if (!isAccountPassword(password)) return form.demand(PASSWORD_RULE_MESSAGE, passwordField);
    return confirmation === password || form.demand('两次输入的密码不一致', confirmationField);
  }

  async function send(): Promise<void> {
    // Takes the link of an earlier attempt away before the new answer is known.
    setMadeFor(null);
    // Only the address is trimmed; the username and the password go out as typed.
    const email = emailCode.email.trim();
    const code = emailCode.cells.join('');
    const result = await registerMember({ username, email, verificationCode: code, password });
    const { ok, data, errorCode, httpStatus } = result;
    // Has to come before the test of `ok`: an attempt without an answer may have created the
    // account, and would otherwise be shown as an ordinary failure.
    const unanswered = findUnanswered({ username, email, code }, result);
    if (unanswered) return offerSignIn(unanswered.username);
    // An error code that is not in the map gives undefined, and the message is then shown without
    // a field.
    if (!ok) return form.show(memberErrorMessage(errorCode, httpStatus), fieldOf.get(errorCode));
    // The account has been accepted by now, so a failing sign-in is caught here and leads to the
    // link instead of the general message for a failed registration.
    try {
      await signInMember(data);
    } catch {
      return offerSignIn(username);
    }
    // Replaces the form, so that going back does not return to it.
    router.replace('/(app)/dashboard');
  }

  // The name set here makes the link appear below the error, and the link passes it on to the
  // login.
  function offerSignIn(name: string): void {
    form.show('账号可能已创建，请先尝试登录');
    setMadeFor(name);
  }

  // Shared by the main button and the done key of the last field.
  const handleSubmit = () => form.submit(check, send, '注册失败，请稍后再试');

  return (
    <AccountScreen name="register" onBack={useGoBack('/(auth)/login')}>
      <Hero size={sent ? 'medium' : 'large'} title={brandDisplayName()} />
      <FieldBox
        {...form.field(nameField, setUsername)}
        autoComplete="username"
        icon="person-outline"
        label="用户名"
        onSubmitEditing={() => emailField.current?.focus()}
        placeholder="请输入用户名"
        returnKeyType="next"
        testID="register.username"
        value={username}
      >
        <RuleHint
          isBroken={username !== '' && validateUsername(username) !== null}
          testID="register.username.hint"
          text={USERNAME_INVALID_MESSAGE}
        />
      </FieldBox>
      <EmailField emailCode={emailCode} form={form} placeholder="请输入邮箱" />
      {sent && (
        <CodeArea
          emailCode={emailCode}
          form={form}
          isGood
          message={
            sent.isCertain
              ? `验证码已发送至 ${maskEmail(sent.to)}`
              : `验证码可能已发送至 ${maskEmail(sent.to)}，请查收后输入`
          }
        />
      )}
      <PasswordField
        {...form.field(passwordField, setPassword)}
        autoComplete="new-password"
        label="密码"
        onSubmitEditing={() => confirmationField.current?.focus()}
        placeholder="请输入密码"
        returnKeyType="next"
        testID="register.password"
        value={password}
      >
        <RuleHint text={PASSWORD_RULE_MESSAGE} />
      </PasswordField>
      <PasswordField
        {...form.field(confirmationField, setConfirmation)}
        autoComplete="new-password"
        label="确认密码"
        onSubmitEditing={handleSubmit}
        placeholder="请再次输入密码"
        returnKeyType="done"
        testID="register.confirmPassword"
        value={confirmation}
      />
      {form.errorAt()}
      {madeFor !== null && <SignInLink name="register" username={madeFor} />}
      <MainButton busy={form.isBusy} label="创建账号" onPress={handleSubmit} testID="register.submit" />
    </AccountScreen>
  );
}
