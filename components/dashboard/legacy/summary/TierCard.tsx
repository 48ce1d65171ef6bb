import { StyleSheet, Text, View } from 'react-native';

import { BrandColors, SharedStyles, space, type } from '@/components/theme';
import { Icon } from '@/components/ui';
import type { TierInfo } from '@/utils/dashboard/legacy/state';

/** The user's tier with its limits; `tierInfo` is null while it loads. */
export function TierCard({ tierInfo }: { tierInfo: TierInfo | null }) {
  return (
    <View
      accessibilityLabel={tierInfo ? `等級: ${tierInfo.tierName}` : '載入中'}
      accessibilityRole="summary"
      style={styles.card}
    >
      <Icon color={BrandColors.trophy} name="emoji-events" size={22} />
      <Text style={SharedStyles.value}>{tierInfo?.tierName ?? '載入中...'}</Text>
      {tierInfo && tierInfo.downloadLimitMbps > 0 && (
        <Text style={SharedStyles.label}>
          {tierInfo.downloadLimitMbps}M / {tierInfo.uploadLimitMbps}M
        </Text>
      )}
      {tierInfo?.isThrottled && <Text style={styles.throttle}>{tierInfo.throttleReason || '尖峰降速中'}</Text>}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { ...SharedStyles.card, flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: space.sm },
  throttle: { ...type.caption, color: BrandColors.warning },
});
