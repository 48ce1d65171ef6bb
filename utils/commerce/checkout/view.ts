/*
 * Derives what the checkout screen shows from the checkout state, without changing it.
 * checkoutView passes some fields through and works out the rest: whether the plan is being
 * renewed, the dates, the reason that blocks the purchase, and the confirmation once a preview is
 * there. A quota reset goes its own way, with a check of the usage data and its own lines in the
 * confirmation.
 */
import { genericProductName, type SubscriptionProduct } from '@/utils/commerce/catalog';
import { isQuotaReset, type CheckoutPreview } from '@/utils/commerce/purchase';
import { asRecord } from '@/utils/common/check';
import { formatQuotaBytes, quotaView } from '@/utils/plans/quota';
import { formatRedeemedAt } from '@/utils/plans/redeem';
import { subscriptionKnown } from '@/utils/plans/subscription';
import { QUOTA_BLOCK_TEXTS, RESET_AMOUNT_UNKNOWN_TEXT } from './error-text';
import type { CheckoutState } from './state';

const RESET_SNAPSHOT_VERSION = 3;

export interface ConfirmView {
  reset: boolean;
  name: string;
  amount: string | number;
  lines: string[];
  note: string;
}

/**
 * The state fields that the view hands on unchanged; checkoutView takes the other ones it needs
 * out by name.
 */
type AsItIs = 'state' | 'item' | 'account' | 'method' | 'submitting' | 'locked' | 'message';

export interface CheckoutView extends Pick<CheckoutState, AsItIs> {
  subscriptionKnown: boolean;
  /** The member's plan is running, so this one extends it. */
  renewing: boolean;
  currentValidUntil: string;
  /** The end of the traffic period. */
  resetUntil: string;
  requiresPreview: boolean;
  /**
   * Null when nothing forbids the purchase. The service's reason comes before the one worked out
   * from the usage data.
   */
  blockedReason: string | null;
  confirm: ConfirmView | null;
}

/** The phone's own date and time, such as "2026-03-07 09:05"; empty without a time. */
export function formatDateTime(time: string | null): string {
  return formatRedeemedAt(time).replace(/\//g, '-');
}

/**
 * One of the two is enough, so a preview of a reset counts as one even when the item is null.
 */
export function isResetPurchase(preview: CheckoutPreview, item: SubscriptionProduct | null): boolean {
  return isQuotaReset(preview) || (item !== null && isQuotaReset(item));
}

/** What a reset restores; null when the preview tells it in a form that this app does not know. */
export function resetSnapshotAmount({ quotaSnapshot: { version, resetPolicy } }: CheckoutPreview): string | null {
  // A missing quota becomes empty text and fails the pattern, which takes only whole numbers above
  // zero without leading zeros: "1024" passes, "0" and "010" give null.
  const bytes = resetPolicy.periodQuotaBytes ?? '';
  return version === RESET_SNAPSHOT_VERSION && /^[1-9]\d*$/.test(bytes) ? formatQuotaBytes(bytes) : null;
}

/**
 * Null means that a reset may be bought. Usage that was not read, or whose request failed, blocks
 * it too.
 */
function resetBlockText(usage: unknown): string | null {
  const facts = asRecord(usage);
  if (!facts) return '流量数据暂时无法取得，请稍后再试。';
  const { resetEligible, nextResetAmount } = quotaView(facts);
  // Being eligible is not enough: without a known amount the member could not be told what he pays
  // for.
  if (resetEligible) return nextResetAmount ? null : RESET_AMOUNT_UNKNOWN_TEXT;
  return QUOTA_BLOCK_TEXTS.get(asRecord(facts['resetEligibility'])?.['reason']) ?? '当前不符合购买重置包的条件。';
}

function confirmView(preview: CheckoutPreview, item: SubscriptionProduct | null): ConfirmView {
  // The operator is || so that an empty display name also falls back to the generic name, found by
  // the preview's product id or else the item's.
  const name = item?.displayName || genericProductName(preview.input.productId || (item?.productId ?? ''));
  const { amount } = preview;
  if (isResetPurchase(preview, item)) {
    const until = formatDateTime(preview.quotaValidUntil);
    const lines = [`恢复当期可用 ${resetSnapshotAmount(preview)}`, `本期流量可用至 ${until}`];
    return { reset: true, name, amount, lines, note: '不延长套餐，付款后不退款。' };
  }
  const until = formatDateTime(preview.estimatedSubscriptionValidUntil);
  // formatDateTime gives empty text without a time, and then the line is dropped rather than shown
  // with a gap.
  const lines = until ? [`套餐预计有效至 ${until}（以付款后为准）`] : [];
  return { reset: false, name, amount, lines, note: '付款后不退款。' };
}

export function checkoutView({ subscription, usage, preview, serverBlock, ...shown }: CheckoutState): CheckoutView {
  const { item } = shown;
  // Only an ACTIVE subscription gives currentValidUntil a date; with another status, or none, it
  // stays empty.
  const renewing = subscription?.status === 'ACTIVE';
  return {
    ...shown,
    subscriptionKnown: subscriptionKnown(subscription),
    renewing,
    currentValidUntil: renewing ? formatRedeemedAt(subscription.validUntil) : '',
    resetUntil: formatDateTime(quotaView(usage).quotaValidUntil),
    requiresPreview: item?.requiresCheckoutPreview === true,
    blockedReason: serverBlock ?? (item && isQuotaReset(item) ? resetBlockText(usage) : null),
    confirm: preview && confirmView(preview, item),
  };
}
