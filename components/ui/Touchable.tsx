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
  // Browsers only get to know the states in this form; phones accept both.
  return (
    <Pressable
      accessibilityRole="button"
      aria-busy={accessibilityState.busy}
      aria-checked={accessibilityState.checked}
      aria-expanded={accessibilityState.expanded}
      aria-selected={accessibilityState.selected}
      disabled={disabled ?? accessibilityState.disabled}
      {...rest}
      style={({ pressed }) => [style, pressed && !disabled && pressedStyle]}
    />
  );
}

const styles = StyleSheet.create({
  pressed: { opacity: 0.7 },
});
