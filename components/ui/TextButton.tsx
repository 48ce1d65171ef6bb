import { type ReactNode } from 'react';
import { type StyleProp, StyleSheet, Text, type TextStyle } from 'react-native';

import { minTouch, space, theme, type } from '@/components/theme';

import { Touchable, type TouchableProps } from './Touchable';

interface TextButtonProps extends Omit<TouchableProps, 'children'> {
  label: string;
  color?: string;
  /** Shown before the label. */
  icon?: ReactNode;
  labelStyle?: StyleProp<TextStyle>;
}

/** A link: text alone, in a touch area of full height. */
export function TextButton({ label, color = theme().primary, icon, labelStyle, style, ...rest }: TextButtonProps) {
  return (
    <Touchable accessibilityLabel={label} {...rest} style={[styles.area, style]}>
      {icon}
      <Text style={[type.strong, { color: rest.disabled ? theme().textMuted : color }, labelStyle]}>{label}</Text>
    </Touchable>
  );
}

const styles = StyleSheet.create({
  area: {
    minHeight: minTouch,
    paddingHorizontal: space.sm,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
  },
});
