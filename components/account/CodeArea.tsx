/*
 * Draws the mailed code as a row of one-digit cells, and turns typing, pasting and Backspace into
 * edits of the whole row. The digits, their setter, the input refs and the focus mover come from
 * `emailCode`, so the screen that submits reads the same cells; only the place of the focus is
 * kept here. Edits go through `editCode`, which answers with the new cells and, after a text
 * change, the cell to go to next.
 */
import { useState } from 'react';
import { StyleSheet, Text, TextInput, View } from 'react-native';

import { BrandColors, minTouch, radius, space, steadyDigits, type } from '@/components/theme';
import { editCode } from '@/utils/account/form';

import { RuleHint } from './RuleHint';
import { type AccountForm } from './useAccountForm';
import { type EmailCode } from './useEmailCode';

interface CodeAreaProps {
  form: AccountForm;
  emailCode: EmailCode;
  /** Where the code went. */
  message: string;
  /** Says the message as good news. */
  isGood?: boolean;
}

/** The digits of the mailed code, one a cell. The focus moves along with them. */
export function CodeArea({ form, emailCode, message, isGood = false }: CodeAreaProps) {
  const { cells, setCells, firstCell, furtherCells, focusCell } = emailCode;
  const [focused, setFocused] = useState<number | null>(null);
  // The error is looked up by the first cell's ref alone, yet it colours the whole row and stands
  // once below it.
  const error = form.errorAt(firstCell);

  // Gets one character from typing, but several from a paste or a filled-in code, and '' when a
  // cell is emptied. A `next` of null leaves the focus where it is.
  function handleOtpChange(at: number, text: string) {
    const { cells: edited, next } = editCode(cells, at, text);
    form.clear();
    setCells(edited);
    if (next === null) return;
    if (text.length <= 1) return focusCell(next);
    // After several digits the cell gets its text first, which the focus then selects. The member may be gone by then.
    const cell = at === 0 ? firstCell.current : furtherCells.current[at];
    setTimeout(() => cell?.isFocused() && focusCell(next), 0);
  }

  // Backspace in an empty cell changes no text, so `onChangeText` stays silent and the key must be
  // caught here. In a filled cell this returns at once, and the emptied text reaches
  // `handleOtpChange` instead. With '1' and '2' typed and the focus in the empty cell 2, Backspace
  // empties cell 1 and moves there. Cell 0 has nothing before it.
  function handleOtpKeyPress(at: number, key: string) {
    if (key !== 'Backspace' || at === 0 || cells[at] !== '') return;
    setCells(editCode(cells, at - 1, '').cells);
    focusCell(at - 1);
  }

  return (
    <View style={styles.area}>
      <Text
        accessibilityLiveRegion="polite"
        style={[styles.message, isGood && styles.good]}
        testID={`${form.name}.sentMsg`}
      >
        {message}
      </Text>
      <View style={styles.row}>
        {cells.map((digit, at) => (
          <TextInput
            accessibilityLabel={`验证码第 ${at + 1} 位`}
            autoComplete={at === 0 ? 'one-time-code' : 'off'}
            cursorColor={BrandColors.primary}
            importantForAutofill={at === 0 ? 'yes' : 'no'}
            key={at}
            keyboardType="number-pad"
            maxFontSizeMultiplier={1.4}
            onBlur={() => setFocused(null)}
            onChangeText={(text) => handleOtpChange(at, text)}
            onFocus={() => setFocused(at)}
            onKeyPress={({ nativeEvent }) => handleOtpKeyPress(at, nativeEvent.key)}
            ref={at === 0 ? firstCell : (input) => void (furtherCells.current[at] = input)}
            returnKeyType="done"
            selectionColor={BrandColors.primaryLight}
            selectionHandleColor={BrandColors.primary}
            selectTextOnFocus
            style={[
              styles.cell,
              digit !== '' && styles.filled,
              Boolean(error) && styles.wrong,
              focused === at && (error ? styles.wrongFocused : styles.focused),
            ]}
            testID={`${form.name}.otp.${at}`}
            value={digit}
          />
        ))}
      </View>
      {error}
      <RuleHint text="重新获取验证码将使旧验证码失效" />
    </View>
  );
}

/**
 * The order in the cell's style list matters, as later entries win: `wrong` after `filled` turns a
 * filled cell white again, and `wrongFocused` sets only the background, so the red border of
 * `wrong` remains. `minWidth: 0` with `flex: 1` lets the cells shrink evenly on a narrow screen.
 */
const styles = StyleSheet.create({
  area: { gap: space.sm },
  message: { ...type.label, color: BrandColors.textSecondary },
  good: { color: BrandColors.connected },
  row: { flexDirection: 'row', justifyContent: 'space-between', gap: space.sm },
  cell: {
    ...steadyDigits,
    flex: 1,
    minWidth: 0,
    maxWidth: 60,
    minHeight: minTouch + 6,
    padding: 0,
    borderRadius: radius.md,
    borderWidth: 1.5,
    borderColor: BrandColors.radioInactive,
    backgroundColor: BrandColors.white,
    outlineStyle: 'solid',
    outlineWidth: 0,
    fontSize: 22,
    fontWeight: '700',
    textAlign: 'center',
    color: BrandColors.textPrimary,
  },
  focused: { borderColor: BrandColors.primary },
  filled: { borderColor: BrandColors.selectedBorder, backgroundColor: BrandColors.primaryLightBg },
  wrong: { borderColor: BrandColors.danger, backgroundColor: BrandColors.white },
  wrongFocused: { backgroundColor: BrandColors.exposedBadgeBg },
});
