/*
 * Draws the page for entering a code: the form on top and, below it, the outcome of the last
 * attempt. The parent holds the code, the progress and the result; the only local state is whether
 * the field has the focus. The form stays in place after each outcome, so another code can be
 * entered at once.
 */
import { useState } from 'react';
import { StyleSheet, Text, TextInput, View } from 'react-native';

import { keloIcons } from '@/components/branded/assets';
import { BrandColors, minTouch, radius, space, theme, type } from '@/components/theme';
import { Card, Header, IconImage, MainButton, Screen, ScreenBody, Spinner } from '@/components/ui';
import { dismissKeyboard } from '@/platform/keyboard';
import type { RedeemResultView } from '@/utils/commerce/redeem-screens';

import { FailureNotice, SuccessCard, UnconfirmedCard } from './RedeemOutcome';

interface RedeemInputProps {
  code: string;
  onChangeCode: (text: string) => void;
  onSubmit: () => void;
  submitting: boolean;
  onBack: () => void;
  /**
   * Null until there is an answer. Within an answer, `ok` has three values: true for success,
   * false for failure and null for an outcome that is not known.
   */
  result: RedeemResultView | null;
  onGoHome: () => void;
  onViewRecords: () => void;
}

/**
 * The comparisons must stay strict. Without a result `result?.ok` is undefined, and a loose `==
 * null` would match that as well and then fail on reading `result.reason`.
 */
export function VeltraneRedeemInput({ onBack, result, onGoHome, onViewRecords, ...form }: RedeemInputProps) {
  return (
    <Screen avoidKeyboard>
      <Header backIcon={<IconImage source={keloIcons['ui005-back']} />} onBack={onBack} title="输入序号" />
      <ScreenBody contentContainerStyle={styles.column}>
        <CodeForm {...form} />
        {result?.ok === true && <SuccessCard grant={result} onGoHome={onGoHome} onViewRecords={onViewRecords} />}
        {result?.ok === null && <UnconfirmedCard onViewRecords={onViewRecords} reason={result.reason} />}
        {result?.ok === false && <FailureNotice reason={result.reason} />}
      </ScreenBody>
    </Screen>
  );
}

type CodeFormProps = Pick<RedeemInputProps, 'code' | 'onChangeCode' | 'onSubmit' | 'submitting'>;

/**
 * While a code is being submitted the field cannot be edited and the button is disabled, which
 * keeps the text in step with the request and stops a second one. The button's spoken label stays
 * the same meanwhile; its busy state tells of the progress.
 */
function CodeForm({ code, onChangeCode, onSubmit, submitting }: CodeFormProps) {
  const [isFocused, setFocused] = useState(false);
  const palette = theme();

  // Shared by the button and the keyboard's done key. An empty code is passed to onSubmit too, but
  // the keyboard then stays open because there is still something to type.
  function submit() {
    // The answer shows where the keyboard is.
    if (code !== '') dismissKeyboard();
    onSubmit();
  }

  // The value comes from the parent, so typed text appears only once onChangeCode has led to a new
  // `code`. autoCapitalize merely sets the keyboard's mode and does not rewrite text that is
  // pasted in.
  return (
    <Card style={styles.form}>
      <Text aria-hidden style={[type.strong, { color: palette.textPrimary }]}>
        序号
      </Text>
      <TextInput
        accessibilityLabel="序号"
        autoCapitalize="characters"
        autoComplete="off"
        autoCorrect={false}
        cursorColor={palette.primary}
        editable={!submitting}
        maxLength={32}
        onBlur={() => setFocused(false)}
        onChangeText={onChangeCode}
        onFocus={() => setFocused(true)}
        onSubmitEditing={submit}
        placeholder="例如 FREE1G"
        placeholderTextColor={palette.textMuted}
        returnKeyType="done"
        selectionColor={palette.primaryLight}
        selectionHandleColor={palette.primary}
        style={[
          styles.field,
          { color: palette.textPrimary, borderColor: isFocused ? palette.selectedBorder : BrandColors.cardBorder },
          code !== '' && styles.filled,
        ]}
        testID="redeem.code"
        value={code}
      />
      <MainButton
        accessibilityLabel="确认兑换"
        accessibilityState={{ busy: submitting }}
        disabled={submitting}
        icon={submitting && <Spinner color={palette.primaryDark} />}
        label={submitting ? '处理中…' : '确认兑换'}
        onPress={submit}
        style={styles.submit}
      />
      <View style={styles.hint}>
        <IconImage size={16} source={keloIcons['ui005-info']} />
        <Text style={[type.label, styles.hintText, { color: palette.textMuted }]}>每次成功兑换可获得免费流量。</Text>
      </View>
    </Card>
  );
}

/**
 * `filled` applies only to a typed code: its weight and letter spacing set the code off from the
 * placeholder. The field is 4 taller than the smallest touch target.
 */
const styles = StyleSheet.create({
  column: { gap: 12 },
  form: { gap: space.sm },
  field: {
    fontSize: type.button.fontSize,
    minHeight: minTouch + 4,
    paddingHorizontal: 14,
    borderWidth: 1.5,
    borderRadius: radius.md,
    // The border shows the focus.
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
  filled: { fontWeight: '600', letterSpacing: 0.5 },
  submit: { marginVertical: space.xs },
  hint: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  hintText: { flex: 1 },
});
