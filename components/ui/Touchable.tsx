import { type ReactNode } from 'react';
import { Pressable, type PressableProps, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';

export interface TouchableProps extends Omit<PressableProps, 'style' | 'children'> {
  children?: ReactNode;
  style?: StyleProp<ViewStyle>;
  /** Laid over `style` while a finger is down. */
  pressedStyle?: StyleProp<ViewStyle>;
}

/** The base of everything that can be tapped: a button to assistive technology, slightly dimmed while pressed. */
export function Touchable({
  accessibilityState = {},
  disabled,
  style,
  pressedStyle = styles.pressed,
  ...rest
}: TouchableProps) {
  // Browsers read only the aria- form, and there a button cannot be selected; phones read both forms.
  const isTab = rest.accessibilityRole === 'tab';
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityState={accessibilityState}
      aria-busy={accessibilityState.busy}
      aria-checked={accessibilityState.checked}
      aria-expanded={accessibilityState.expanded}
      aria-selected={isTab ? accessibilityState.selected : undefined}
      disabled={disabled ?? accessibilityState.disabled}
      {...rest}
      style={({ pressed }) => [style, pressed && !disabled && pressedStyle]}
    />
  );
}

const styles = StyleSheet.create({
  pressed: { opacity: 0.7 },
});
