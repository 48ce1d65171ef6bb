/*
 * Lays out the purchase records: notices on top, then the orders or a card that explains their
 * absence, then the ways onward. The notices and the two buttons to history and store do not
 * depend on the loading state, so a member can leave for either even when the list fails.
 */
import { type ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { CommercePage, LoadingState, StateCard } from '@/components/commerce/widgets';
import { radius, space, type, warningColors } from '@/components/theme';
import { Icon, MainButton, TextButton } from '@/components/ui';
import type { OrderCard, OrdersState } from '@/utils/commerce/orders';

import { OrderCardView } from './OrderCardView';

interface OrdersPageProps {
  onBack: () => void;
  state: OrdersState['state'];
  notices: readonly string[];
  /** Given while the automatic polling is paused. */
  onManualRefresh?: (() => void) | undefined;
  /**
   * Cards may be present in any state, as when a tracked order is known but the list could not be
   * read.
   */
  cards: readonly OrderCard[];
  hasMore: boolean;
  loadingMore: boolean;
  onLoadMore: () => void;
  onRetry: () => void;
  onOpenHistory: () => void;
  onOpenStore: () => void;
}

export function VeltraneOrdersPage(props: OrdersPageProps) {
  // The callback doubles as the switch for the paused notice. Its type names undefined because the
  // screen passes the prop each time, with undefined while polling runs.
  const { notices, onManualRefresh } = props;
  return (
    <CommercePage onBack={props.onBack} title="购买记录">
      {notices.map((text) => (
        <Notice key={text} text={text} />
      ))}
      {onManualRefresh && (
        <Notice text="付款结果自动查询已暂停。">
          <TextButton label="手动查询" onPress={onManualRefresh} />
        </Notice>
      )}
      <OrderList {...props} />
      {props.hasMore && <MainButton busy={props.loadingMore} label="加载更多" onPress={props.onLoadMore} tone="plain" />}
      <MainButton label="权益历程" onPress={props.onOpenHistory} tone="plain" />
      <MainButton label="查看套餐" onPress={props.onOpenStore} tone="plain" />
    </CommercePage>
  );
}

/**
 * Cards come before the state, so a reload or a failure never hides orders that are already known.
 * With one tracked order and a failed list, that order is shown and no error card appears. Only an
 * empty list lets the state speak, and whatever is neither 'loading' nor 'ready' ends in the
 * failure card with its retry.
 */
function OrderList({ cards, state, onRetry }: OrdersPageProps) {
  if (cards.length > 0) return cards.map((card) => <OrderCardView card={card} key={card.orderId} />);
  if (state === 'loading') return <LoadingState text="正在读取购买记录…" />;
  if (state === 'ready') return <StateCard icon="receipt-long" title="暂无购买记录" />;
  return <StateCard onRetry={onRetry} text="读取失败不代表没有订单，请重新读取。" title="购买记录读取失败" />;
}

/**
 * The polite live region lets a screen reader finish what it is saying before it reads the notice.
 * Children, such as the manual query button, sit to the right of the text, which takes the
 * remaining width.
 */
function Notice({ text, children }: { text: string; children?: ReactNode }) {
  return (
    <View accessibilityLiveRegion="polite" style={styles.notice}>
      <View style={styles.words}>
        <Icon color={warningColors.ink} name="info-outline" size={18} />
        <Text style={styles.text}>{text}</Text>
      </View>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  notice: {
    flexDirection: 'row',
    alignItems: 'center',
    paddingRight: space.xs,
    borderRadius: radius.md,
    borderWidth: 1,
    borderColor: warningColors.border,
    backgroundColor: warningColors.ground,
  },
  words: { flex: 1, flexDirection: 'row', gap: space.sm, padding: 12, paddingRight: space.sm },
  text: { ...type.label, flex: 1, color: warningColors.ink },
});
