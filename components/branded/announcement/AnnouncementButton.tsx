/*
 * Draws the pill that opens the announcement, with an optional badge for a new one. It holds no
 * state; the host decides on badge and size, while window width and font scale decide whether the
 * word fits beside the icon.
 */
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';

import { minTouch, radius, space, theme, type } from '@/components/theme';
import { Icon, Touchable } from '@/components/ui';

interface AnnouncementButtonProps {
  showBadge: boolean;
  compact: boolean;
  onPress: () => void;
}

export function AnnouncementButton({ showBadge, compact, onPress }: AnnouncementButtonProps) {
  const palette = theme();
  const { width, fontScale } = useWindowDimensions();
  // Both conditions must hold: 320 wide at scale 1.5 drops the word, 320 at scale 1 keeps it.
  const isNarrow = width <= 360 && fontScale >= 1.3;
  // The accessible name sits on the touch area, so it stays when the word is dropped, and it also
  // tells of the badge, which is itself hidden from screen readers.
  return (
    <Touchable accessibilityLabel={showBadge ? '公告，有新公告' : '公告'} onPress={onPress} style={styles.area}>
      <View
        style={[
          styles.pill,
          { minHeight: compact ? 30 : 32, backgroundColor: palette.card, borderColor: palette.cardBorder },
        ]}
      >
        <Icon color={palette.primary} name="campaign" size={compact ? 18 : 20} />
        {!isNarrow && (
          <Text maxFontSizeMultiplier={1.2} style={[type.caption, styles.label, { color: palette.primary }]}>
            公告
          </Text>
        )}
        {showBadge && (
          <View aria-hidden style={[styles.badge, { backgroundColor: palette.danger, borderColor: palette.white }]}>
            <Text maxFontSizeMultiplier={1.2} style={[styles.badgeText, { color: palette.white }]}>
              新
            </Text>
          </View>
        )}
      </View>
    </Touchable>
  );
}

/**
 * The area keeps the minimum touch size although the pill may be lower. The badge overhangs the
 * pill's corner and lets touches through.
 */
const styles = StyleSheet.create({
  area: { minWidth: minTouch, minHeight: minTouch, justifyContent: 'center', marginRight: space.xs },
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.xs,
    paddingHorizontal: 10,
    borderRadius: radius.pill,
    borderWidth: 1,
  },
  label: { fontWeight: '700' },
  badge: {
    position: 'absolute',
    top: -8,
    right: -6,
    paddingHorizontal: 3,
    borderRadius: radius.pill,
    borderWidth: 1,
    pointerEvents: 'none',
  },
  badgeText: { fontSize: 10, lineHeight: 16, fontWeight: '700' },
});
