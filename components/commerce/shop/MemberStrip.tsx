import { StyleSheet, Text, View } from 'react-native';

import { space, steadyDigits, theme, type } from '@/components/theme';
import { Badge, Card, Icon, TextButton } from '@/components/ui';
import type { MemberCard } from '@/utils/commerce/shop';

export function MemberStrip({ tier, detail, statusLabel, onOpenOrders }: MemberCard & { onOpenOrders: () => void }) {
  const palette = theme();
  return (
    <Card style={styles.card}>
      <View style={styles.words}>
        <Text numberOfLines={1} style={[type.strong, { color: palette.textPrimary }]}>{`当前会员：${tier}`}</Text>
        {/* An empty line keeps its height, so that the plans do not move when the answer comes. */}
        <Text numberOfLines={1} style={[type.label, steadyDigits, { color: palette.textMuted }]}>
          {detail || '\u00a0'}
        </Text>
        <TextButton
          icon={<Icon color={palette.primary} name="receipt-long" size={17} />}
          label="购买记录"
          labelStyle={styles.ordersLabel}
          onPress={onOpenOrders}
          style={styles.orders}
        />
      </View>
      <Badge label={statusLabel} tone={statusLabel === '使用中' ? 'good' : 'quiet'} />
    </Card>
  );
}

const styles = StyleSheet.create({
  card: { flexDirection: 'row', alignItems: 'center', gap: 12, paddingTop: 12, paddingBottom: 0 },
  words: { flex: 1 },
  orders: { alignSelf: 'flex-start', minHeight: 44, marginTop: -space.xs, paddingLeft: 0, gap: space.xs },
  ordersLabel: { fontSize: 14 },
});
