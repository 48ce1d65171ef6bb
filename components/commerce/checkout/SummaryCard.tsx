/*
 * Sums up what is being bought, for which account, and what it does to the membership's end date.
 * A quota reset and an ordinary plan share the card but differ in subtitle, fact rows and closing
 * note.
 */
import { StyleSheet, Text, View } from 'react-native';

import { FactRow, PlanIcon, Price } from '@/components/commerce/widgets';
import { space, theme, type } from '@/components/theme';
import { Card } from '@/components/ui';
import type { SubscriptionProduct } from '@/utils/commerce/catalog';
import type { CheckoutView } from '@/utils/commerce/checkout';
import { durationText } from '@/utils/commerce/price';
import { isQuotaReset } from '@/utils/commerce/purchase';

type SummaryProps = CheckoutView & { item: SubscriptionProduct };

/**
 * The order of the checks matters. A reset never extends the plan, so its note comes first,
 * whatever is known of the membership. Next comes the unknown membership, so that renewing is read
 * only when it means something: with subscriptionKnown false, the buyer is not told that this is a
 * first subscription.
 */
function effectNote({ item, subscriptionKnown, renewing }: SummaryProps): string {
  if (isQuotaReset(item)) return '重置包只恢复当期流量额度，不延长套餐到期时间。';
  if (!subscriptionKnown) return '会员状态暂时无法取得，有效期以实际开通结果为准。';
  return renewing ? '续购有效期累加到当前到期时间。' : '首次订阅或订阅已到期，从实际开通时间起算。';
}

export function SummaryCard(props: SummaryProps) {
  // The dates may be empty strings, hence || and not ?? in the rows below. An empty
  // currentValidUntil shows — if the membership is known, while an unknown one shows 确认中 whatever
  // the date holds.
  const { item, account, subscriptionKnown, currentValidUntil, resetUntil } = props;
  const palette = theme();
  const isReset = isQuotaReset(item);
  return (
    <Card style={styles.card}>
      <View style={styles.head}>
        <PlanIcon productId={item.productId} />
        <View style={styles.words}>
          <Text accessibilityRole="header" style={[type.heading, { color: palette.textPrimary }]}>
            {item.displayName}
          </Text>
          <Text style={[type.label, { color: palette.textMuted }]}>
            {isReset ? '恢复当期流量额度 · 不延长套餐' : `购买时长：${durationText(item.duration)} · 不自动续费`}
          </Text>
        </View>
      </View>
      <Price amount={item.paymentAmount} size={32} suffix={item.currency} />
      <View style={[styles.facts, { borderTopColor: palette.divider }]}>
        <FactRow label="购买账号" value={account || '—'} />
        <FactRow label="当前到期时间" value={subscriptionKnown ? currentValidUntil || '—' : '确认中'} />
        {isReset && <FactRow label="本期流量可用至" value={resetUntil || '暂时无法确认'} />}
        <Text style={[type.caption, { color: palette.primary }]}>{effectNote(props)}</Text>
      </View>
    </Card>
  );
}

const styles = StyleSheet.create({
  card: { gap: 10 },
  head: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  words: { flex: 1, gap: 2 },
  facts: { gap: space.sm, paddingTop: 12, borderTopWidth: 1 },
});
