/*
 * Draws a short message as a tinted row of an icon and wrapping text, either as quiet advice or as
 * a failure in the danger colours. Both public boxes go through one private row, which takes its
 * colours and icon from a table by look. The error box adds the announcement for screen readers
 * and hands its text to the reveal hook.
 */
import { StyleSheet, Text, View, type ViewProps } from 'react-native';

import { BrandColors, radius, type } from '@/components/theme';
import { Icon, LiveArea } from '@/components/ui';

import { useReveal } from './FormScroll';

const LOOKS = {
  info: { icon: 'info-outline', color: BrandColors.primary, ink: BrandColors.textSecondary, ground: BrandColors.primaryLightBg },
  error: { icon: 'error-outline', color: BrandColors.danger, ink: BrandColors.dangerDark, ground: BrandColors.exposedBadgeBg },
} as const;

/**
 * The other view props land on the outer row, so a caller can give a testID or a label. A `style`
 * among them would be lost, because the row sets its own after the spread.
 */
function MessageBox({ look, text, ...view }: ViewProps & { look: keyof typeof LOOKS; text: string }) {
  const { icon, color, ink, ground } = LOOKS[look];
  return (
    <View {...view} style={[styles.box, { backgroundColor: ground }]}>
      <Icon color={color} name={icon} size={18} />
      <Text style={[styles.text, { color: ink }]}>{text}</Text>
    </View>
  );
}

export function InfoBox({ text }: { text: string }) {
  return <MessageBox look="info" text={text} />;
}

/** What went wrong, read out and scrolled to as soon as it shows. */
export function ErrorBox({ text, testID }: { text: string; testID: string }) {
  const ref = useReveal(text);
  return (
    <LiveArea accessibilityLiveRegion="assertive" ref={ref}>
      <MessageBox accessibilityLabel={text} accessibilityRole="alert" accessible look="error" testID={testID} text={text} />
    </LiveArea>
  );
}

const styles = StyleSheet.create({
  box: { flexDirection: 'row', gap: 8, paddingHorizontal: 12, paddingVertical: 10, borderRadius: radius.md },
  text: { ...type.label, flex: 1 },
});
