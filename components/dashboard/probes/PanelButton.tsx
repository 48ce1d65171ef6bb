/*
 * Draws the button of the probe panels and hands Touchable all props that it does not treat
 * itself. Neither `busy` nor `quiet` blocks a press: a caller who wants that must set `disabled`
 * as well.
 */
import { StyleSheet, Text } from 'react-native';

import { BrandColors, radius, space, type } from '@/components/theme';
import { Spinner, Touchable, type TouchableProps } from '@/components/ui';

interface PanelButtonProps extends Omit<TouchableProps, 'children' | 'style'> {
  /**
   * Null leaves out the text, for a button that shows only its spinner; an accessibilityLabel
   * should then name it.
   */
  label: string | null;
  /** A spinner stands before the label; its identifier is `testID` + ".spinner". */
  busy?: boolean;
  /** Grey in place of the brand's colour. */
  quiet?: boolean;
}

/**
 * `rest` is spread first, so an accessibilityState from the caller gives way to `{ busy }`.
 */
export function PanelButton({ label, busy = false, quiet = false, disabled, testID, ...rest }: PanelButtonProps) {
  const ink = quiet ? BrandColors.textSecondary : BrandColors.white;
  return (
    <Touchable
      {...rest}
      accessibilityState={{ busy }}
      disabled={disabled}
      style={[styles.button, quiet && styles.quiet, disabled && styles.disabled]}
      testID={testID}
    >
      {busy && <Spinner color={ink} testID={testID && `${testID}.spinner`} />}
      {label !== null && <Text style={[type.strong, { color: ink }]}>{label}</Text>}
    </Touchable>
  );
}

const styles = StyleSheet.create({
  button: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.sm,
    minWidth: 64,
    minHeight: 44,
    paddingHorizontal: space.md,
    borderRadius: radius.md,
    backgroundColor: BrandColors.primary,
  },
  quiet: { backgroundColor: BrandColors.overlayLight },
  disabled: { opacity: 0.5 },
});
