/*
 * Draws the address field of the account forms, with a control at its end that requests a code.
 * Nothing is stored here: the address, the sending and the cooldown come from `emailCode`, the
 * field's wiring and its error from `form`. `GetCodeControl` lays out the control, and `describe`
 * words it once for the eye and once for the screen reader.
 */
import { StyleSheet, useWindowDimensions, View } from 'react-native';

import { BrandColors, space, steadyDigits, type } from '@/components/theme';
import { FieldBox, TextButton } from '@/components/ui';
import { EMAIL_KEYBOARD } from '@/platform/keyboard';
import { FULLWIDTH_EMAIL_MESSAGE } from '@/utils/account/form';

import { RuleHint } from './RuleHint';
import { type AccountForm } from './useAccountForm';
import { type EmailCode } from './useEmailCode';

interface EmailFieldProps {
  form: AccountForm;
  emailCode: EmailCode;
  placeholder: string;
}

/** The address, with the control that has a code mailed to it. */
export function EmailField({ form, emailCode, placeholder }: EmailFieldProps) {
  const { email, handleEmailChange, emailField, hasFullwidthHint } = emailCode;
  // `error` is taken out so that the hint can be joined to it. The rest is spread first on the
  // box, so the props written after it win.
  const { error, ...field } = form.field(emailField, handleEmailChange);
  const hint = hasFullwidthHint && <RuleHint isBroken testID={`${form.name}.email.hint`} text={FULLWIDTH_EMAIL_MESSAGE} />;
  return (
    <FieldBox
      {...field}
      autoComplete="email"
      end={<GetCodeControl emailCode={emailCode} testID={`${form.name}.getCode`} />}
      // The hint tells why the address is not what was typed, so it stays beside an error.
      error={error && <>{error}{hint}</>}
      icon="mail-outline"
      keyboardType={EMAIL_KEYBOARD}
      label="邮箱"
      placeholder={placeholder}
      returnKeyType="next"
      testID={`${form.name}.email`}
      value={email}
      wraps
    >
      {hint}
    </FieldBox>
  );
}

/**
 * The fixed width keeps the address field from changing size as the label changes. Five full-width
 * characters need five times the font size, and 0.2 is spare; at a size of 14 and a font scale of
 * 1.5 that is 109.2, rounded up to 110.
 */
function GetCodeControl({ emailCode, testID }: { emailCode: EmailCode; testID: string }) {
  const { isSending, handleGetCode, cooldown } = emailCode;
  const { label, spoken } = describe(emailCode);
  // Always five characters wide: the countdown takes a second line, and none of the address's room.
  const width = Math.ceil(5.2 * type.label.fontSize * useWindowDimensions().fontScale);
  return (
    <View style={styles.end}>
      <View style={styles.divider} />
      <TextButton
        accessibilityLabel={spoken}
        disabled={isSending || !cooldown.canSend}
        label={label}
        labelStyle={[styles.label, { width }]}
        onPress={handleGetCode}
        testID={testID}
      />
    </View>
  );
}

/**
 * Sending is asked first and so hides the state of the cooldown. `sent` changes only the visible
 * label: the spoken one stays the same whenever a code can be requested. With 42 seconds left the
 * label ends in "(42s)", while the screen reader hears the wait as a sentence.
 */
function describe({ isSending, sent, cooldown }: EmailCode): { label: string; spoken: string } {
  const { canSend, remainingSec } = cooldown;
  if (isSending) return { label: '发送中…', spoken: '发送中' };
  if (canSend) return { label: sent ? '重新获取' : '获取验证码', spoken: '获取验证码' };
  return { label: `重新获取 (${remainingSec}s)`, spoken: `重新获取，还需等待 ${remainingSec} 秒` };
}

const styles = StyleSheet.create({
  end: { flexDirection: 'row', alignItems: 'center', paddingRight: space.xs },
  divider: { width: StyleSheet.hairlineWidth, height: 22, backgroundColor: BrandColors.iconDisabled },
  label: { ...type.label, ...steadyDigits, lineHeight: 17, fontWeight: '600', textAlign: 'center' },
});
