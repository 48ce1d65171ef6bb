/*
 * Draws a single message in a bordered box whose colours follow from its tone. `noticeColors`
 * turns the tone into three colours, and `Notice` uses the ink for both icon and text. The
 * function is exported too, so other components can match these colours.
 */
import { StyleSheet, Text, View } from 'react-native';

import { radius, space, theme, type, warningColors } from '@/components/theme';
import { Icon, type IconName } from '@/components/ui';

export type NoticeTone = 'info' | 'warning' | 'error';

/**
 * Reads the theme on each call, so the info and error colours follow the current palette; the
 * warning colours are a constant and do not. For 'error' it picks the dark danger ink on the
 * exposed-badge ground.
 */
export function noticeColors(tone: NoticeTone) {
  const palette = theme();
  return {
    info: { ink: palette.primaryDark, ground: palette.protectedBadgeBg, border: palette.connectedBorder },
    warning: warningColors,
    error: { ink: palette.dangerDark, ground: palette.exposedBadgeBg, border: palette.dangerOverlay },
  }[tone];
}

interface NoticeProps {
  tone: NoticeTone;
  icon: IconName;
  text: string;
  testID?: string;
}

/** One sentence on a tinted ground, read out when it appears. */
export function Notice({ tone, icon, text, testID }: NoticeProps) {
  const { ink, ground, border } = noticeColors(tone);
  return (
    <View accessibilityLiveRegion="polite" style={[styles.box, { backgroundColor: ground, borderColor: border }]}>
      <Icon color={ink} name={icon} size={19} />
      <Text style={[styles.text, { color: ink }]} testID={testID}>
        {text}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  box: { flexDirection: 'row', gap: space.sm, padding: 12, borderWidth: 1, borderRadius: radius.md },
  text: { ...type.label, flex: 1 },
});
