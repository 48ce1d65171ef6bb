/*
 * Shows the line below the button, either as plain text or, for the "link" tone, as something to
 * press. The text itself is the same element in both cases.
 */
import { memo } from 'react';
import { Animated, StyleSheet } from 'react-native';

import { theme, type } from '@/components/theme';
import { Touchable } from '@/components/ui';

import { type Subtitle } from './state';

interface SubtitleLineProps extends Subtitle {
  /**
   * An animated value, so the line can fade without a new render.
   */
  opacity: Animated.Value;
  /**
   * Has an effect with the "link" tone alone.
   */
  onPress: (() => void) | undefined;
}

export const SubtitleLine = memo(function SubtitleLine({ text, testID, tone, opacity, onPress }: SubtitleLineProps) {
  const palette = theme();
  const color = { quiet: palette.textSecondary, link: palette.primary, danger: palette.danger }[tone];
  const line = (
    <Animated.Text
      accessibilityLiveRegion="polite"
      numberOfLines={2}
      style={[type.label, styles.subtitle, { color, opacity }]}
      testID={tone === 'link' ? undefined : testID}
      textBreakStrategy="balanced"
    >
      {text}
    </Animated.Text>
  );
  // The testID moves to the outer element here, so that a test finds the part that takes the press
  // and the ID appears once.
  if (tone !== 'link') return line;
  return (
    <Touchable accessibilityLabel={text} hitSlop={{ top: 6, bottom: 12 }} onPress={onPress} testID={testID}>
      {line}
    </Touchable>
  );
});

const styles = StyleSheet.create({
  subtitle: { textAlign: 'center' },
});
