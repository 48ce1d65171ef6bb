/*
 * Turns the shop's state into what its screen shows. shopView builds the member card and the quota
 * figures, and shopShelves splits a list of items into plans and a reset offer. Switching
 * purchases off replaces only the items and the page state; the member card and quota figures stay
 * as they are.
 */
import type { SubscriptionProduct } from '@/utils/commerce/catalog';
import { isQuotaReset } from '@/utils/commerce/purchase';
import { quotaPolicyClass, quotaView } from '@/utils/plans/quota';
import { formatRedeemedAt, formatTrafficMb } from '@/utils/plans/redeem';
import { subscriptionKnown } from '@/utils/plans/subscription';
import { isOnSale } from './sale';
import type { ShopState, ShopPageStatus } from './state';

export interface MemberCard {
  tier: string;
  detail: string;
  statusLabel: string;
}

export interface ShopView {
  items: readonly SubscriptionProduct[];
  state: ShopPageStatus;
  /** The member's plan is running, so another one extends it. */
  renewing: boolean;
  member: MemberCard;
  resetEligible: boolean;
  quotaAmount: string | null;
  /** What a reset restores. */
  resetAmount: string | null;
}

function freeTrafficText(mb: ShopState['freeTrafficMb']): string {
  if (mb === 'loading') return '加载中…';
  return mb === 'failed' ? '' : `剩余 ${formatTrafficMb(mb)}`;
}

function memberCard({ tierName, subscription, freeTrafficMb }: ShopState): MemberCard {
  // Undefined means that no load has ended yet, so the tier is still being confirmed; null comes
  // from a finished load without a name and shows a dash.
  const tier = tierName === undefined ? '确认中' : (tierName ?? '—');
  if (subscription?.status === 'ACTIVE') {
    const until = formatRedeemedAt(subscription.validUntil);
    return { tier, detail: until && `有效至 ${until}`, statusLabel: '使用中' };
  }
  const detail = freeTrafficText(freeTrafficMb);
  // Checked before the EXPIRED test, so that a plan whose state is not known is not labelled as
  // unsubscribed.
  if (!subscriptionKnown(subscription)) return { tier, detail, statusLabel: '确认中' };
  return { tier, detail, statusLabel: subscription?.status === 'EXPIRED' ? '已到期' : '未订阅' };
}

export function shopView(state: ShopState): ShopView {
  const { isSwitchedOff, subscription } = state;
  const { resetEligible, quotaAmount, nextResetAmount } = quotaView(state.usage, subscription);
  return {
    items: isSwitchedOff ? [] : state.items,
    state: isSwitchedOff ? 'disabled' : state.state,
    renewing: subscription?.status === 'ACTIVE',
    member: memberCard(state),
    resetEligible,
    quotaAmount,
    resetAmount: nextResetAmount,
  };
}

/** Plans are listed also when they cannot be bought; the reset pack only when it can. */
export function shopShelves(items: readonly SubscriptionProduct[], resetEligible: boolean) {
  const plans = items.filter((item) => !isQuotaReset(item));
  // The first reset pack alone decides the offer, which is null when the member is not eligible,
  // the list has no pack, or that pack is not on sale.
  const reset = items.find(isQuotaReset);
  return {
    plans,
    hasQuotaNote: plans.length > 0 && items.some(({ benefits }) => quotaPolicyClass(benefits.usagePolicy) === 'V150'),
    resetOffer: resetEligible && reset && isOnSale(reset) ? reset : null,
  };
}
