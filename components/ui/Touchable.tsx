import { type ReactNode, useId } from 'react';
import {
  type GestureResponderEvent,
  Pressable,
  type PressableProps,
  type StyleProp,
  StyleSheet,
  type ViewStyle,
} from 'react-native';

const DOUBLE_TAP_MS = 300;
const DOUBLE_TAP_PX = 30;

let lastTap = { on: '', at: 0, x: 0, y: 0 };

/**
 * The second of two quick taps is meant for what the first one found there, not for what that has brought up.
 * Only a finger on a phone tells the time of its touch: a browser's click and assistive technology are always heard.
 */
function isStray(event: GestureResponderEvent | undefined, on: string): boolean {
  const touch = event?.nativeEvent;
  if (!touch) return false;
  const { pageX: x, pageY: y, timestamp: at } = touch;
  const isSecond = at - lastTap.at < DOUBLE_TAP_MS && Math.hypot(x - lastTap.x, y - lastTap.y) < DOUBLE_TAP_PX;
  const isElsewhere = isSecond && on !== lastTap.on;
  lastTap = { on: isElsewhere ? lastTap.on : on, at, x, y };
  return isElsewhere;
}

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
  onPress,
  style,
  pressedStyle = styles.pressed,
  ...rest
}: TouchableProps) {
  const id = useId();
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
      onPress={onPress && ((event) => isStray(event, id) || onPress(event))}
      {...rest}
      style={({ pressed }) => [style, pressed && !disabled && pressedStyle]}
    />
  );
}

const styles = StyleSheet.create({
  pressed: { opacity: 0.7 },
});
