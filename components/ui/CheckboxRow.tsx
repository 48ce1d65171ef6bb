/*
 * Draws a checkbox with its label as one touchable row. It keeps no state: a tap only calls
 * `onToggle`, and the tick changes when the owner passes a new `checked`.
 */
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';

import { BrandColors, minTouch, space, type } from '@/components/theme';

import { Touchable } from './Touchable';

export interface CheckboxRowProps {
  label: string;
  checked: boolean;
  onToggle: () => void;
  disabled?: boolean;
  testID?: string;
  /**
   * Applied last, so it can undercut the row's least height of 48, as the feedback dialog does
   * with 44.
   */
  style?: StyleProp<ViewStyle>;
}

export function CheckboxRow({ label, checked, onToggle, disabled, testID, style }: CheckboxRowProps) {
  // Label and state sit on the row, so box and text are read out as one control. The tick ignores
  // the system's font scale because its box stays 22 wide.
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityRole="checkbox"
      accessibilityState={{ checked }}
      disabled={disabled}
      onPress={onToggle}
      style={[styles.row, disabled && styles.dimmed, style]}
      testID={testID}
    >
      <View style={[styles.box, checked && styles.ticked]}>
        {checked && (
          <Text allowFontScaling={false} style={styles.tick}>
            ✓
          </Text>
        )}
      </View>
      <Text style={styles.label}>{label}</Text>
    </Touchable>
  );
}

/**
 * The label may shrink, so a long one wraps instead of running out of the row.
 */
const styles = StyleSheet.create({
  row: { minHeight: minTouch, flexDirection: 'row', alignItems: 'center', gap: 10, paddingHorizontal: space.xs },
  dimmed: { opacity: 0.5 },
  box: {
    width: 22,
    height: 22,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 6,
    borderWidth: 1.5,
    borderColor: BrandColors.cardBorder,
  },
  ticked: { borderColor: BrandColors.primary, backgroundColor: BrandColors.primary },
  tick: { fontSize: 14, lineHeight: 18, fontWeight: '700', color: BrandColors.white },
  label: { ...type.label, flexShrink: 1, color: BrandColors.textSecondary },
});
