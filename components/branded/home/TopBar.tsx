/*
 * Draws the top row of the home screen: star, brand name, an optional announcement entry and an
 * optional device button. All values come in through props, and the bar holds no state of its own.
 * The window's width and font scale are read here, so a rotation or a new text size draws it again
 * even though it is memoised. Taps on the device button go to the caller's handler.
 */
import { memo } from 'react';
import { Image, StyleSheet, Text, useWindowDimensions, View } from 'react-native';

import { column, radius, space, theme, type } from '@/components/theme';
import { Touchable } from '@/components/ui';

import AnnouncementEntry from '../announcement/AnnouncementEntry';
import { keloAssets } from '../assets';

interface TopBarProps {
  brandName: string;
  /**
   * An empty string leaves the button out, and with it the bar's way to the settings.
   */
  deviceId: string;
  compact: boolean;
  minHeight: number;
  /** Without one, not even null, the bar has no place for announcements. */
  memberToken: string | null | undefined;
  isNetworkOffline: boolean;
  onOpenSettings: () => void;
}

export const TopBar = memo(function TopBar(props: TopBarProps) {
  const { brandName, deviceId, compact, minHeight, memberToken, isNetworkOffline, onOpenSettings } = props;
  const palette = theme();
  // Dividing by the font scale gives the width in terms of text: 360 at a scale of 1.2 counts as
  // 300, below 340, and takes the smaller heading type, while 360 at 1 keeps the title type.
  const { width, fontScale } = useWindowDimensions();
  const logoSize = compact ? 42 : 47;
  // The name is never cut off, whatever else stands in the bar.
  const nameType = width / fontScale < 340 ? type.heading : type.title;
  return (
    <View style={[styles.bar, { minHeight }]}>
      <Image
        accessible={false}
        aria-hidden
        source={keloAssets.homeStar}
        style={{ width: logoSize, height: logoSize }}
      />
      <Text
        accessibilityRole="header"
        maxFontSizeMultiplier={1.2}
        numberOfLines={1}
        style={[nameType, styles.name, { color: palette.textPrimary }]}
      >
        {brandName}
      </Text>
      {memberToken !== undefined && (
        <AnnouncementEntry compact={compact} isNetworkOffline={isNetworkOffline} memberToken={memberToken} />
      )}
      {deviceId !== '' && (
        <Touchable
          accessibilityLabel={deviceId}
          hitSlop={10}
          onPress={onOpenSettings}
          style={[styles.device, { backgroundColor: palette.card, borderColor: palette.cardBorder }]}
        >
          <Text maxFontSizeMultiplier={1.2} numberOfLines={1} style={[type.caption, { color: palette.textSecondary }]}>
            {deviceId}
          </Text>
        </Touchable>
      )}
    </View>
  );
});

/**
 * The name grows but does not shrink, so a lack of room falls on the device button, whose single
 * line of text is shortened.
 */
const styles = StyleSheet.create({
  bar: { ...column, flexDirection: 'row', alignItems: 'center', gap: space.xs, paddingHorizontal: space.md },
  name: { flexGrow: 1, flexShrink: 0 },
  device: {
    flexShrink: 1,
    minHeight: 30,
    justifyContent: 'center',
    paddingHorizontal: 12,
    borderRadius: radius.pill,
    borderWidth: 1,
  },
});
