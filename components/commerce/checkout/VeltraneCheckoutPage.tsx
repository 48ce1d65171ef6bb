/*
 * Lays out the checkout from props alone: summary, payment methods, notices and footer when there
 * is a product to buy, or a single state card when there is none. The props are passed on whole to
 * the parts, each of which picks what it needs, and the confirmation dialog lies beside the page,
 * not inside it.
 */
import { StyleSheet, Text, View } from 'react-native';

import { CommercePage, LoadingState, PurchaseNotice, StateCard } from '@/components/commerce/widgets';
import { radius, space, theme, type } from '@/components/theme';
import { Icon } from '@/components/ui';
import type { CheckoutView } from '@/utils/commerce/checkout';

import { CheckoutFooter, type FooterActions } from './CheckoutFooter';
import { ConfirmDialog, type ConfirmActions } from './ConfirmDialog';
import { MethodCard } from './MethodCard';
import { SummaryCard } from './SummaryCard';

/**
 * Each text also serves as the key of its row, so no two may be equal.
 */
export const CHECKOUT_WARNINGS = [
  '由于查核资料需要时间，请确实输入正确金额',
  '如果QRcode没出现，请到购买记录查看原订单，或联系客服',
  '当订单遇到问题时，请复制单号提供给客服方便查阅',
];

/**
 * Joins the view with the actions of the footer and the dialog, so a callback added to either
 * becomes part of this page's props too.
 */
export interface CheckoutPageProps extends CheckoutView, FooterActions, ConfirmActions {
  onBack: () => void;
  onRetry: () => void;
  onSelectMethod: (method: string) => void;
}

export default function VeltraneCheckoutPage(props: CheckoutPageProps) {
  const { state, method, submitting, locked, onBack, onRetry, onSelectMethod } = props;
  // Body and footer both hang on this one value, so a pay button never appears without a product.
  // An item that is present while the state is not 'ready' is ignored.
  const item = state === 'ready' ? props.item : null;
  return (
    <>
      <CommercePage footer={item && <CheckoutFooter {...props} item={item} />} onBack={onBack} title="确认购买">
        {item ? (
          <>
            <SummaryCard {...props} item={item} />
            <MethodCard
              disabled={submitting || locked}
              methods={item.availablePaymentMethods}
              onSelect={onSelectMethod}
              selected={method}
            />
            <PurchaseNotice />
            <Warnings />
          </>
        ) : (
          <NothingToBuy onRetry={onRetry} state={state} />
        )}
      </CommercePage>
      <ConfirmDialog {...props} />
    </>
  );
}

/**
 * Explains why there is no product. The 'ready' case is reached only when the state is ready but
 * the item is missing. A retry is offered for 'unconfigured' and 'error' alone; the other states
 * show no such button.
 */
function NothingToBuy({ state, onRetry }: Pick<CheckoutPageProps, 'state' | 'onRetry'>) {
  switch (state) {
    case 'loading':
      return <LoadingState text="正在读取套餐…" />;
    case 'ready':
      return <StateCard title="该套餐暂不可售，请返回商店重新选择。" />;
    case 'disabled':
      return <StateCard icon="storefront" title="购买功能暂未开放" />;
    case 'unconfigured':
      return <StateCard icon="storefront" onRetry={onRetry} title="购买功能暂不可用，请稍后再来" />;
    case 'error':
      return <StateCard onRetry={onRetry} title="套餐读取失败" />;
  }
}

function Warnings() {
  const palette = theme();
  return (
    <View accessibilityRole="alert" style={[styles.warnings, { backgroundColor: palette.exposedBadgeBg }]}>
      {CHECKOUT_WARNINGS.map((warning) => (
        <View key={warning} style={styles.warning}>
          <Icon color={palette.danger} name="warning-amber" size={18} />
          <Text style={[styles.warningText, { color: palette.dangerDark }]}>{warning}</Text>
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  warnings: { gap: 6, padding: 13, borderRadius: radius.md },
  warning: { flexDirection: 'row', gap: space.sm },
  warningText: { ...type.caption, lineHeight: 18, flex: 1 },
});
