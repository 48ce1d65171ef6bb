/*
 * Draws one notice as a coloured row of icon and text. The kind selects only the icon, while the
 * caller supplies the colour. The row is a single accessible element, so a screen reader treats
 * icon and text as one.
 */
import { StyleSheet, Text, View } from 'react-native';

import { radius, shadows, type } from '@/components/theme';
import { Icon } from '@/components/ui';

/**
 * The keys also define the allowed values of the kind prop, so a new kind needs its icon here
 * first.
 */
const ICONS = { success: 'check-circle', info: 'info', warning: 'warning', error: 'error' } as const;

interface ToastBoxProps {
  kind: keyof typeof ICONS;
  text: string;
  color: string;
  testID?: string;
}

/** A short notice that is read out as soon as it shows. */
export function ToastBox({ kind, text, color, testID }: ToastBoxProps) {
  return (
    <View
      accessibilityLabel={text}
      accessibilityLiveRegion="polite"
      accessibilityRole="alert"
      accessible
      style={[styles.box, { backgroundColor: color }]}
      testID={testID}
    >
      <Icon color="#ffffff" name={ICONS[kind]} size={20} />
      <Text style={styles.text}>{text}</Text>
    </View>
  );
}

/**
 * The text may shrink, so a long message wraps beside the icon instead of running out of the row.
 */
const styles = StyleSheet.create({
  box: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    paddingHorizontal: 14,
    paddingVertical: 12,
    borderRadius: radius.md,
    ...shadows.notice,
  },
  text: { ...type.label, fontSize: 14, lineHeight: 20, flexShrink: 1, color: '#ffffff' },
});
