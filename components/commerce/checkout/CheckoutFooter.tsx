/*
 * Draws the bar at the foot of the checkout: an alert line when there is something to say, the pay
 * button, and up to two plain buttons that lead to existing orders. It keeps no state. Each render
 * derives texts and switches from the props, and a press only calls back to the owner, which then
 * passes new props down.
 */
import { StyleSheet, Text, View } from 'react-native';

import { column, minTouch, space, theme, type } from '@/components/theme';
import { Icon, MainButton, useInsets } from '@/components/ui';
import type { SubscriptionProduct } from '@/utils/commerce/catalog';
import type { CheckoutView } from '@/utils/commerce/checkout';
import { isOnSale } from '@/utils/commerce/shop';

export interface FooterActions {
  onSubmit: () => void;
  onOpenOrders: () => void;
  /** Given while the message offers an order to go on with. */
  onResumeOriginal?: () => void;
}

export function CheckoutFooter(props: CheckoutView & FooterActions & { item: SubscriptionProduct }) {
  const { item, method, submitting, locked, message, blockedReason, requiresPreview, onResumeOriginal } = props;
  const palette = theme();
  const { bottom } = useInsets();
  // Decides both the visible label and whether the button works. The accessibility label stays the
  // action text, so a screen reader, or a test, finds the same button even when it reads 暂不可售.
  const canBuy = isOnSale(item);
  // A message wins over the blocked reason, yet the button checks blockedReason itself. With
  // blockedReason '-' and the message 操作过于频繁, the bar shows the message and still refuses the
  // press.
  const text = message?.text ?? blockedReason;
  const action = requiresPreview ? '确认购买' : '确认并付款';
  // Only the presence of orders counts, so an empty object is enough to offer the purchase
  // records.
  const offersOrders = message?.orders !== undefined;
  return (
    <View style={[styles.bar, { paddingBottom: bottom, backgroundColor: palette.card, borderTopColor: palette.divider }]}>
      <View style={styles.column}>
        {text ? (
          <View accessibilityLiveRegion="assertive" accessibilityRole="alert" accessible style={styles.message}>
            <Icon color={palette.danger} name="error-outline" size={18} />
            <Text style={[styles.text, { color: palette.danger }]} testID="checkout.message">
              {text}
            </Text>
          </View>
        ) : null}
        <MainButton
          accessibilityLabel={action}
          busy={submitting}
          disabled={!canBuy || !method || locked || Boolean(blockedReason)}
          label={canBuy ? action : '暂不可售'}
          onPress={props.onSubmit}
        />
        {(onResumeOriginal || offersOrders) && (
          <View style={styles.others}>
            {onResumeOriginal && (
              <MainButton disabled={submitting} label="继续付款" onPress={onResumeOriginal} style={styles.other} tone="plain" />
            )}
            {offersOrders && <MainButton label="查看购买记录" onPress={props.onOpenOrders} style={styles.other} tone="plain" />}
          </View>
        )}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  bar: { borderTopWidth: 1 },
  column: { ...column, gap: 10, paddingHorizontal: space.md, paddingVertical: 12 },
  message: { flexDirection: 'row', gap: 6 },
  text: { ...type.label, flex: 1 },
  others: { flexDirection: 'row', gap: 10 },
  other: { flex: 1, minHeight: minTouch - 4, paddingHorizontal: space.sm },
});
