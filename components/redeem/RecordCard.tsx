/*
 * Draws one redeemed code as a card with a status icon, the code with its status badge, a
 * description and the time. The status is looked up once in a table, and the result sets the icon,
 * the badge's text and the colours together.
 */
import { StyleSheet, Text, View } from 'react-native';

import { keloIcons, type KeloIconKey } from '@/components/branded/assets';
import { radius, space, theme, type } from '@/components/theme';
import { Badge, Card, IconImage } from '@/components/ui';
import type { RedeemRecordRow } from '@/utils/commerce/redeem-screens';

/**
 * Being a Record over the status type, the table must have an entry for each status: a new one
 * does not compile until it gets its look here. `grey` marks the records that no longer give
 * anything, and mutes both the icon's background and the badge.
 */
const LOOKS: Record<RedeemRecordRow['status'], { statusIcon: KeloIconKey; statusLabel: string; grey: boolean }> = {
  active: { statusIcon: 'ui004-status-in-use', statusLabel: '使用中', grey: false },
  expired: { statusIcon: 'ui004-status-expired', statusLabel: '已过期', grey: true },
  used: { statusIcon: 'ui004-status-used', statusLabel: '已用完', grey: true },
};

/**
 * `accessible` makes a screen reader treat the card as one element, not as separate texts. `time`
 * is shown as it comes, so it must already be formatted.
 */
export function RecordCard({ record: { code, desc, time, status } }: { record: RedeemRecordRow }) {
  const palette = theme();
  const { statusIcon, statusLabel, grey } = LOOKS[status];
  return (
    <Card accessible style={styles.card} testID="redeem.record">
      <View style={[styles.badge, { backgroundColor: grey ? palette.overlayLight : palette.primaryLightBg }]}>
        <IconImage source={keloIcons[statusIcon]} />
      </View>
      <View style={styles.words}>
        <View style={styles.head}>
          <Text style={[type.strong, styles.code, { color: palette.textPrimary }]}>
            {code}
          </Text>
          <Badge label={statusLabel} tone={grey ? 'quiet' : 'brand'} />
        </View>
        <Text style={[type.label, { color: palette.textSecondary }]}>{desc}</Text>
        <Text style={[type.caption, { color: palette.textMuted }]}>{`领取时间：${time}`}</Text>
      </View>
    </Card>
  );
}

/**
 * `flex: 1` lets the code take the free width, which pushes the badge to the end of the line and
 * makes a long code wrap beside it.
 */
const styles = StyleSheet.create({
  card: { flexDirection: 'row', alignItems: 'center', gap: 12, paddingVertical: 12 },
  badge: { padding: 10, borderRadius: radius.pill },
  words: { flex: 1, gap: 2 },
  head: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  code: { flex: 1 },
});
