/*
 * Signs a member in by username and password and opens the dashboard. `form.submit` gets `check`
 * for the local rules and `send` for the request, whose result is logged and then either shown as
 * a message or handed to `signInMember`. The remembered name lives in its own hook, and the
 * arrival from a finished reset empties the password. Links to the other account screens appear
 * only where member accounts are enabled.
 */
import { router, useFocusEffect } from 'expo-router';
import { useCallback, useRef, useState } from 'react';
import { StyleSheet, Text, type TextInput, View } from 'react-native';

import { ToastBox } from '@/components/shell/ToastBox';
import { BrandColors, space, type } from '@/components/theme';
import { CheckboxRow, FieldBox, MainButton, PasswordField, TextButton } from '@/components/ui';
import { useAuth } from '@/hooks/useAuth';
import { dismissKeyboard, onKeyboardChange } from '@/platform/keyboard';
import { USERNAME_INVALID_MESSAGE, validateUsername } from '@/utils/account/form';
import { settleUnanswered } from '@/utils/account/lost-answer';
import { BRAND_FEATURES, brandDisplayName } from '@/utils/brand';
import { logApp } from '@/utils/logger';
import { loginMember, memberErrorMessage } from '@/utils/member-api';

import { AccountScreen } from './AccountScreen';
import { type FormScrollHandle } from './FormScroll';
import { Hero } from './Hero';
import { RuleHint } from './RuleHint';
import { type FieldRef, useAccountForm } from './useAccountForm';
import { useArrival } from './useArrival';
import { useRememberedUsername } from './useRememberedUsername';

const DEVICE_LIMIT_MESSAGE = '已达装置上限。请在其他已登录的装置上，进入「设置 → 账号与装置」移除不再使用的装置后重试。';

export function LoginScreen() {
  const { signInMember } = useAuth();
  const form = useAccountForm('login');
  const nameField = useRef<TextInput>(null);
  const passwordField = useRef<TextInput>(null);
  const name = useRememberedUsername();
  const [password, setPassword] = useState('');
  const { username } = name;
  // Asks only that both fields hold something. The form of the name is left to `check`, so a
  // malformed name gets an explanation and not just a dead button.
  const canSubmit = username !== '' && password !== '';
  // The screen waited below the other one with the password that failed.
  const isJustReset = useArrival((newName) => {
    form.clear();
    setPassword('');
    // Without a name from the reset, the one already in the field stays.
    if (newName) name.changeUsername(newName);
  });

  // Stops at the first fault, so a bad name is reported before a missing password. The status is 0
  // because no request was made.
  function check(): boolean {
    const fault = validateUsername(username);
    if (fault) return form.demand(memberErrorMessage(fault, 0), nameField);
    return password !== '' || form.demand('请输入密码', passwordField);
  }

  async function send(): Promise<void> {
    // Tells the log below which half failed: the request itself, or the sign-in on this device
    // after the service had accepted the password.
    let stage = 'request';
    try {
      dismissKeyboard();
      const result = await loginMember({ username, password });
      const { ok, data, errorCode, httpStatus } = result;
      settleUnanswered(result);
      logApp(ok ? 'info' : 'warn', '[VPN657] login.result', { ok, errorCode, httpStatus });
      // A success without data cannot sign anyone in, so it takes the path of a failure.
      if (!ok || !data) {
        const isFull = errorCode === 'DEVICE_LIMIT_REACHED';
        return form.show(isFull ? DEVICE_LIMIT_MESSAGE : memberErrorMessage(errorCode, httpStatus));
      }
      stage = 'post_signin';
      // The name is kept only once the service has accepted it, and before the sign-in: as soon as
      // the member counts as signed in, `AuthLayout` redirects and this screen goes.
      name.keepUsername();
      await signInMember(data);
      // Replaces the login screen, so the way back from the dashboard does not lead to it.
      router.replace('/(app)/dashboard');
    } catch (error) {
      // Only the error's name goes to the log, not its message.
      const msg = error instanceof Error ? error.name : 'unknown';
      logApp('warn', '[VPN657] login.result', { ok: false, errorCode: 'EXCEPTION', stage, msg });
      // Thrown on so that `form.submit`, which was given the fallback text, learns of the failure.
      throw error;
    }
  }

  const handleLogin = () => form.submit(check, send, '登录失败，请稍后再试');

  return (
    <AccountScreen name="login" overlay={isJustReset && <ResetNotice />} scrollRef={useEndAboveKeyboard(nameField)}>
      <Hero title={brandDisplayName()} />
      <FieldBox
        {...form.field(nameField, name.changeUsername)}
        autoComplete="username"
        icon="person-outline"
        label="用户名"
        onSubmitEditing={() => passwordField.current?.focus()}
        placeholder="请输入用户名"
        returnKeyType="next"
        testID="login.username"
        value={username}
      >
        {name.isEdited && username !== '' && validateUsername(username) && (
          <RuleHint isBroken testID="login.username.hint" text={USERNAME_INVALID_MESSAGE} />
        )}
      </FieldBox>
      <PasswordField
        {...form.field(passwordField, setPassword)}
        autoComplete="current-password"
        label="密码"
        onSubmitEditing={() => {
          // The keyboard's key does not pass through the button, so the condition that disables
          // the button is repeated here.
          if (canSubmit) void handleLogin();
        }}
        placeholder="请输入密码"
        returnKeyType="done"
        testID="login.password"
        value={password}
      />
      <View style={styles.options}>
        <CheckboxRow
          checked={name.isRemembered}
          label="记住账号"
          onToggle={name.toggleRemembered}
          style={styles.start}
          testID="login.rememberMe"
        />
        {BRAND_FEATURES.memberAuthEnabled && (
          <TextButton
            label="忘记密码?"
            onPress={() => router.navigate('/(auth)/forgot-password')}
            style={styles.end}
            testID="login.forgotPassword"
          />
        )}
      </View>
      {form.errorAt()}
      <MainButton busy={form.isBusy} disabled={!canSubmit} label="登录" onPress={handleLogin} testID="login.submit" />
      {BRAND_FEATURES.memberAuthEnabled && (
        <View style={styles.register}>
          <Text style={styles.question}>还没有账号？</Text>
          <TextButton label="立即注册" onPress={() => router.navigate('/(auth)/register')} testID="login.register" />
        </View>
      )}
    </AccountScreen>
  );
}

/** The form is short: its end, with the button, is what the open keyboard must leave in sight. */
function useEndAboveKeyboard(firstField: FieldRef) {
  // Scrolls after the keyboard has opened. `FormScroll` goes to the very end unless `firstField`
  // has the focus; then it stops at that field's label, so with the name field at 180 it scrolls
  // to 154. `firstField` must be a lasting ref, or the effect would subscribe anew on each render.
  const scroll = useRef<FormScrollHandle>(null);
  useFocusEffect(
    useCallback(() => {
      let timer: ReturnType<typeof setTimeout>;
      const stopListening = onKeyboardChange((_, height) => {
        // A height of 0 means that the keyboard is closed, and nothing needs to move.
        if (height <= 0) return;
        logApp('info', '[VPN657] kb_lift', { h: Math.round(height) });
        timer = setTimeout(() => scroll.current?.scrollToEnd(firstField.current), 50);
      });
      // Runs when the screen loses the focus, not only when it goes. Otherwise a login screen
      // waiting below another would keep scrolling and logging for that one's keyboard, and a
      // started timer would still fire.
      return () => {
        stopListening();
        clearTimeout(timer);
      };
    }, [firstField]),
  );
  return scroll;
}

/**
 * Lies over the form but takes no touches, so the fields beneath it stay usable.
 */
function ResetNotice() {
  return (
    <View pointerEvents="none" style={styles.notice}>
      <ToastBox color={BrandColors.primaryDark} kind="success" testID="login.resetToast" text="密码已更新，请重新登录" />
    </View>
  );
}

/**
 * The negative margin of `options` offsets the form's gap of 18, leaving 10 above and below the
 * row, whose controls bring height of their own. Both rows wrap, so large system fonts push a
 * control onto a second line and not off the screen.
 */
const styles = StyleSheet.create({
  options: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', justifyContent: 'space-between', marginVertical: -8 },
  start: { paddingLeft: 0 },
  end: { paddingRight: 0 },
  register: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', justifyContent: 'center' },
  question: { ...type.body, color: BrandColors.textSecondary },
  notice: { position: 'absolute', top: space.sm, left: space.md, right: space.md, alignItems: 'center' },
});
