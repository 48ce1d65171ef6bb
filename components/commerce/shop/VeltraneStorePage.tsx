/*
 * Lays out the store: hero, member strip, purchase notice, then the offers or a card that says why
 * there are none. The whole view comes in as props, and presses go out through four callbacks. A
 * closed shop loses the hero and the notice but keeps the member strip, so the orders stay within
 * reach.
 */
import { StyleSheet, Text, View } from 'react-native';

import { CommercePage, LoadingState, PurchaseNotice, StateCard } from '@/components/commerce/widgets';
import { space, theme, type } from '@/components/theme';
import type { SubscriptionProduct } from '@/utils/commerce/catalog';
import { shopShelves, type ShopView } from '@/utils/commerce/shop';

import { MemberStrip } from './MemberStrip';
import { PlanCard, ResetCard } from './ProductCards';
import { ShopHero } from './ShopHero';

/**
 * The view's data plus the handlers, which lets the screen spread shopView's result straight into
 * the page.
 */
export interface StorePageProps extends ShopView {
  onBack: () => void;
  onSelect: (product: SubscriptionProduct) => void;
  onRetry: () => void;
  onOpenOrders: () => void;
}

export default function VeltraneStorePage(props: StorePageProps) {
  const { state, member, onBack, onOpenOrders } = props;
  const isOpen = state !== 'disabled';
  return (
    <CommercePage onBack={onBack} title="商店">
      {isOpen && <ShopHero />}
      <MemberStrip {...member} onOpenOrders={onOpenOrders} />
      {isOpen && <PurchaseNotice />}
      <Offers {...props} />
    </CommercePage>
  );
}

/** A list that is held stays while it is read again, and when that fails. */
function Offers({ state, items, renewing, resetEligible, quotaAmount, resetAmount, onSelect, onRetry }: StorePageProps) {
  // The order of the checks below matters. Loading and error count only while the list is bare;
  // with items held they fall through to the cards.
  const isBare = items.length === 0;
  const { plans, hasQuotaNote, resetOffer } = shopShelves(items, resetEligible);
  if (state === 'disabled') return <StateCard icon="storefront" text="请稍后再来看看" title="购买暂不开放" />;
  if (state === 'loading' && isBare) return <LoadingState text="正在读取套餐…" />;
  if (state === 'error' && isBare) return <StateCard onRetry={onRetry} title="套餐读取失败" />;
  // This one hides even a held list, since nothing could be paid for. The retry is offered only
  // when there is no list.
  if (state === 'unconfigured') {
    return <StateCard icon="storefront" onRetry={isBare ? onRetry : undefined} title="购买功能暂不可用，请稍后再来" />;
  }
  // Items alone are not enough: a lone reset pack for a member who is not eligible leaves both
  // shelves empty and ends here.
  if (state === 'empty' || (plans.length === 0 && !resetOffer)) return <StateCard title="暂无套餐" />;
  return (
    <>
      {plans.map((plan) => (
        <PlanCard key={plan.productId} onSelect={() => onSelect(plan)} plan={plan} renewing={renewing} />
      ))}
      {hasQuotaNote && <QuotaNote amount={quotaAmount} />}
      {resetOffer && <ResetCard amount={resetAmount} onSelect={() => onSelect(resetOffer)} pack={resetOffer} />}
    </>
  );
}

/**
 * A null amount gives the general sentence; '9 GB' gives "每31天9 GB，账号所有套餐共用。".
 */
function QuotaNote({ amount }: { amount: string | null }) {
  const palette = theme();
  return (
    <View style={styles.note}>
      <Text style={[styles.line, { color: palette.textSecondary }]}>
        {amount ? `每31天${amount}，账号所有套餐共用。` : '每期流量额度由账号所有套餐共用。'}
      </Text>
      <Text style={[styles.line, { color: palette.warning }]}>续费只延长套餐，不重置当前流量。</Text>
    </View>
  );
}

const styles = StyleSheet.create({
  note: { gap: 2, paddingVertical: space.xs },
  line: { ...type.label, textAlign: 'center' },
});
