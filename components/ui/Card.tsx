/*
 * Offers one card look in two forms, a plain view and a button, both coloured by `cardStyle`.
 */
import { type ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewProps, type ViewStyle } from 'react-native';

import { radius, shadows, space, theme } from '@/components/theme';

import { Touchable, type TouchableProps } from './Touchable';

interface CardLook {
  children?: ReactNode;
  /** Marks the chosen one among several cards. */
  selected?: boolean;
  style?: StyleProp<ViewStyle>;
}

/**
 * The caller's style comes last and so wins over the card's own.
 */
export function Card({ selected = false, style, ...rest }: CardLook & Omit<ViewProps, 'style'>) {
  return <View {...rest} style={[cardStyle(selected), style]} />;
}

/** A card that is one large button. */
export function PressableCard({ selected = false, style, ...rest }: CardLook & TouchableProps) {
  // Props spread after `accessibilityState` may replace it whole; a caller that passes its own has
  // to include `selected`.
  return <Touchable accessibilityState={{ selected }} {...rest} style={[cardStyle(selected), style]} />;
}

/**
 * Only colours change with the selection. The border stays 1 wide, so choosing a card moves
 * nothing.
 */
function cardStyle(selected: boolean): StyleProp<ViewStyle> {
  const palette = theme();
  return [
    styles.card,
    {
      backgroundColor: selected ? palette.primaryLightBg : palette.card,
      borderColor: selected ? palette.selectedBorder : palette.cardBorder,
    },
  ];
}

const styles = StyleSheet.create({
  card: { borderRadius: radius.lg, borderWidth: 1, padding: space.md, ...shadows.card },
});
