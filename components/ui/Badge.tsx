/*
 * Draws a small pill whose tone picks a pair of text and ground colours.
 */
import { StyleSheet, Text, View } from 'react-native';

import { radius, theme, type, warningColors } from '@/components/theme';

export type BadgeTone = 'good' | 'brand' | 'passing' | 'warning' | 'doubtful' | 'bad' | 'quiet';

/** A short state in a coloured pill; "passing" is for what is about to change by itself. */
export function Badge({ label, tone = 'brand', testID }: { label: string; tone?: BadgeTone; testID?: string }) {
  const palette = theme();
  // The table is built on each render, so it uses the palette of the current brand. Warning and
  // doubtful share their ink and differ only in the ground; passing has fixed colours under every
  // brand.
  const [ink, ground] = {
    good: [palette.connected, palette.protectedBadgeBg],
    brand: [palette.primary, palette.protectedBadgeBg],
    passing: ['#0b6270', '#def3f5'],
    warning: [warningColors.ink, warningColors.ground],
    doubtful: [warningColors.ink, palette.exposedBadgeBg],
    bad: [palette.dangerDark, palette.exposedBadgeBg],
    quiet: [palette.textMuted, palette.overlayLight],
  }[tone];
  return (
    <View style={[styles.pill, { backgroundColor: ground }]} testID={testID}>
      <Text style={[type.caption, styles.text, { color: ink }]}>{label}</Text>
    </View>
  );
}

/**
 * Centring itself keeps the pill as wide as its text in a column, where it would otherwise
 * stretch.
 */
const styles = StyleSheet.create({
  pill: { alignSelf: 'center', borderRadius: radius.pill, paddingHorizontal: 10, paddingVertical: 4 },
  text: { fontWeight: '700' },
});
