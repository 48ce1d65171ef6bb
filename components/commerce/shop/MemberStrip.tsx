/*
 * Shows the member's tier, status and one line of detail, with a button that leads to the orders.
 * It holds no state: the texts arrive finished from the shop view, and the press goes straight to
 * the caller.
 */
import { StyleSheet, Text, View } from 'react-native';

import { space, steadyDigits, theme, type } from '@/components/theme';
import { Badge, Card, Icon, TextButton } from '@/components/ui';
import type { MemberCard } from '@/utils/commerce/shop';

/**
 * The badge's tone hangs on the exact text of statusLabel: '使用中' gives the good tone, and any
 * other wording, such as '未订阅', the quiet one. Change that word where the label is made and here
 * together.
 */
export function MemberStrip({ tier, detail, statusLabel, onOpenOrders }: MemberCard & { onOpenOrders: () => void }) {
  const palette = theme();
  return (
    <Card style={styles.card}>
      <View style={styles.head}>
        <Text style={[type.strong, styles.tier, { color: palette.textPrimary }]}>{`当前会员：${tier}`}</Text>
        <Badge label={statusLabel} tone={statusLabel === '使用中' ? 'good' : 'quiet'} />
      </View>
      {/* An empty line keeps its height, so that the plans do not move when the answer comes. */}
      <Text style={[type.label, steadyDigits, { color: palette.textMuted }]}>{detail || '\u00a0'}</Text>
      <TextButton
        icon={<Icon color={palette.primary} name="receipt-long" size={17} />}
        label="购买记录"
        labelStyle={styles.ordersLabel}
        onPress={onOpenOrders}
        style={styles.orders}
      />
    </Card>
  );
}

const styles = StyleSheet.create({
  card: { paddingTop: 12, paddingBottom: 0 },
  head: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  tier: { flex: 1 },
  orders: { alignSelf: 'flex-start', minHeight: 44, marginTop: -space.xs, paddingLeft: 0, gap: space.xs },
  ordersLabel: { fontSize: 14 },
});
