import { memo } from 'react';
import { Image, StyleSheet, Text, View } from 'react-native';

import { column, minTouch, radius, space, theme, type } from '@/components/theme';
import { Touchable } from '@/components/ui';

import AnnouncementEntry from '../announcement/AnnouncementEntry';
import { keloAssets } from '../assets';

interface TopBarProps {
  brandName: string;
  deviceId: string;
  compact: boolean;
  /** Without one, not even null, the bar has no place for announcements. */
  memberToken: string | null | undefined;
  isNetworkOffline: boolean;
  onOpenSettings: () => void;
}

export const TopBar = memo(function TopBar(props: TopBarProps) {
  const { brandName, deviceId, compact, memberToken, isNetworkOffline, onOpenSettings } = props;
  const palette = theme();
  const logoSize = compact ? 42 : 47;
  return (
    <View style={[styles.bar, { minHeight: compact ? minTouch : minTouch + 8 }]}>
      <Image
        accessible={false}
        aria-hidden
        source={keloAssets.homeStar}
        style={{ width: logoSize, height: logoSize }}
      />
      <Text
        accessibilityRole="header"
        numberOfLines={1}
        style={[type.title, styles.name, { color: palette.textPrimary }]}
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
          <Text numberOfLines={1} style={[type.caption, { color: palette.textSecondary }]}>
            {deviceId}
          </Text>
        </Touchable>
      )}
    </View>
  );
});

const styles = StyleSheet.create({
  bar: { ...column, flexDirection: 'row', alignItems: 'center', gap: space.xs, paddingHorizontal: space.md },
  name: { flex: 1 },
  device: {
    minHeight: 30,
    justifyContent: 'center',
    paddingHorizontal: 12,
    borderRadius: radius.pill,
    borderWidth: 1,
  },
});
