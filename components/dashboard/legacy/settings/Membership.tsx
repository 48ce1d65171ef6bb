/*
 * Shows the membership summary as a gradient card. Tier, speed and quota arrive ready to display
 * and are printed as given, while the expiry line is fixed text that depends on no prop.
 */
import { LinearGradient } from 'expo-linear-gradient';
import { StyleSheet, Text, View } from 'react-native';

import { BrandColors, radius, space, type, warningColors } from '@/components/theme';
import type { MembershipProps } from '@/utils/dashboard/legacy/view';

/**
 * Only a null `throttle` removes the status line; an empty string would still print its heading.
 */
export function Membership({ tier, speed, quota, throttle }: MembershipProps) {
  return (
    <LinearGradient
      accessibilityLabel={`會員等級 ${tier}`}
      accessibilityRole="summary"
      colors={[BrandColors.primary, BrandColors.primaryDark]}
      end={{ x: 1, y: 1 }}
      start={{ x: 0, y: 0 }}
      style={styles.card}
      testID="dashboard.settings.membership"
    >
      <View style={styles.head}>
        <Text style={styles.line}>會員等級</Text>
        <Text style={styles.tier}>{tier}</Text>
      </View>
      <Text style={styles.line}>速度：{speed}</Text>
      <Text style={styles.line}>到期：依後台帳號設定</Text>
      <Text style={styles.line}>額度：{quota}</Text>
      {throttle !== null && <Text style={[styles.line, styles.throttle]}>狀態：{throttle}</Text>}
    </LinearGradient>
  );
}

/**
 * The tier fills the rest of its line and aligns right, opposite the heading. `throttle` comes
 * after `line` in the style array, so its colour replaces the white one and sets the status apart.
 */
const styles = StyleSheet.create({
  card: { gap: 3, marginBottom: space.sm, paddingHorizontal: space.md, paddingVertical: 12, borderRadius: radius.lg },
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    marginBottom: 6,
    paddingBottom: space.sm,
    borderBottomWidth: 1,
    borderColor: 'rgba(255, 255, 255, 0.2)',
  },
  tier: { ...type.heading, flex: 1, textAlign: 'right', color: BrandColors.white },
  line: { ...type.label, color: BrandColors.white },
  throttle: { fontWeight: '700', color: warningColors.ground },
});
