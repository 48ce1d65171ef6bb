/*
 * Draws the cards of the store: one for a subscription plan and one for the traffic reset pack.
 * Both take a product from the catalogue, show its icon, name and price, and report a press
 * without saying which product it was, so the caller binds that in onSelect. A plan that is not on
 * sale is still drawn, with a dead button. The reset card makes no such check, so its caller must
 * pass a pack that may be sold.
 */
import { StyleSheet, Text, View } from 'react-native';

import { PlanIcon, Price } from '@/components/commerce/widgets';
import { minTouch, space, theme, type } from '@/components/theme';
import { Card, MainButton } from '@/components/ui';
import type { SubscriptionProduct } from '@/utils/commerce/catalog';
import { durationUnit } from '@/utils/commerce/price';
import { isOnSale } from '@/utils/commerce/shop';

interface PlanCardProps {
  plan: SubscriptionProduct;
  renewing: boolean;
  onSelect: () => void;
}

/**
 * One check, isOnSale, settles the button's label, its disabled state, its dimming and whether a
 * badge may highlight the border. Keep them on the same value, or a card could look open for sale
 * while its button does nothing.
 */
export function PlanCard({ plan, renewing, onSelect }: PlanCardProps) {
  const { productId, displayName, displayPrice, currency, duration, badge, benefitHighlights } = plan;
  const palette = theme();
  const canBuy = isOnSale(plan);
  // Without a unit the suffix is the currency alone. With one, a monthly plan priced at 28 reads
  // "¥28 CNY / 月".
  const unit = durationUnit(duration);
  // Used only while the plan can be bought; otherwise the button says '暂不可售', even for a member
  // who is renewing.
  const buy = renewing ? '立即续购' : '立即购买';
  return (
    <Card
      style={[styles.card, canBuy && badge !== null && { borderColor: palette.selectedBorder }]}
      testID={`store.product.${productId}`}
    >
      <View style={styles.head}>
        <PlanIcon productId={productId} />
        <View style={styles.words}>
          <View style={styles.title}>
            <Name text={displayName} />
            {badge !== null && (
              <View style={styles.badge}>
                <Text style={styles.badgeText}>{badge}</Text>
              </View>
            )}
          </View>
          <View style={styles.benefits}>
            {benefitHighlights.map((benefit, index) => (
              <Text key={index} numberOfLines={1} style={[styles.benefit, { color: palette.textSecondary }]}>
                <Text style={[styles.tick, { color: palette.primary }]}>✓</Text> {benefit}
              </Text>
            ))}
          </View>
        </View>
      </View>
      <View style={[styles.deal, styles.ruled, { borderTopColor: palette.divider }]}>
        <Price amount={displayPrice} suffix={unit ? `${currency} / ${unit}` : currency} />
        <MainButton
          disabled={!canBuy}
          label={canBuy ? buy : '暂不可售'}
          onPress={onSelect}
          style={[styles.action, !canBuy && styles.dimmed]}
        />
      </View>
    </Card>
  );
}

/**
 * The amount may be null when it is not known; the card then speaks of the quota in general terms
 * instead of leaving a gap in the sentence.
 */
interface ResetCardProps {
  pack: SubscriptionProduct;
  /** What it restores. */
  amount: string | null;
  onSelect: () => void;
}

/**
 * The price stands without currency or unit and in a smaller size than on a plan card, because
 * here it shares its column with the name, beside the button.
 */
export function ResetCard({ pack, amount, onSelect }: ResetCardProps) {
  return (
    <Card style={styles.card} testID={`store.product.${pack.productId}`}>
      <View style={styles.deal}>
        <View style={[styles.head, styles.pack]}>
          <PlanIcon productId={pack.productId} />
          <View style={styles.packWords}>
            <Name text={pack.displayName} />
            <Price amount={pack.displayPrice} size={20} />
          </View>
        </View>
        <MainButton label="购买重置包" onPress={onSelect} style={styles.action} />
      </View>
      <Text style={[type.label, { color: theme().textSecondary }]}>
        {amount ? `恢复当期可用${amount}` : '恢复当期流量额度'}
      </Text>
    </Card>
  );
}

/**
 * Cut to one line, so a long name ends in an ellipsis. The header role lets a screen reader jump
 * from product to product.
 */
function Name({ text }: { text: string }) {
  return (
    <Text accessibilityRole="header" numberOfLines={1} style={[styles.name, { color: theme().textPrimary }]}>
      {text}
    </Text>
  );
}

/**
 * The automatic left margin of action keeps the button at the right edge, also when it has wrapped
 * to a line of its own.
 */
const styles = StyleSheet.create({
  card: { gap: 12, paddingBottom: 14 },
  head: { flexDirection: 'row', gap: 12 },
  pack: { flexShrink: 1, alignItems: 'center' },
  packWords: { flexShrink: 1 },
  words: { flex: 1, gap: 2 },
  // The name has the whole line if it needs it; the badge then stands below.
  title: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', columnGap: space.sm, rowGap: 2 },
  name: { ...type.heading, maxWidth: '100%' },
  badge: {
    maxWidth: '100%',
    paddingHorizontal: space.sm,
    paddingVertical: 2,
    borderRadius: 10,
    backgroundColor: '#ffe7a3',
  },
  badgeText: { ...type.caption, fontWeight: '700', color: '#6b4500' },
  benefits: { flexDirection: 'row', flexWrap: 'wrap', columnGap: 12, rowGap: 2 },
  benefit: { ...type.label, maxWidth: '100%' },
  tick: { fontWeight: '800' },
  // A long price or large letters send the button to a line of its own.
  deal: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: space.sm },
  ruled: { paddingTop: 12, borderTopWidth: 1 },
  action: { marginLeft: 'auto', minHeight: minTouch - 4, paddingHorizontal: 20 },
  dimmed: { opacity: 0.6 },
});
