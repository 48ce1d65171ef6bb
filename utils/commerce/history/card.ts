/*
 * Turns one entry of the subscription history into the texts of a card. Words that the maps don't
 * know are shown as the service sent them, so a new source or status still gives a readable card.
 * Only a purchase gets payment rows, a product name and the way to the orders.
 */
import { genericProductName, payMethodLabel } from '@/utils/commerce/catalog';
import { formatAmount } from '@/utils/commerce/price';
import { formatRedeemedAt } from '@/utils/plans/redeem';
import type { SubscriptionHistoryEntry } from './entries';

export interface HistoryCard {
  key: string;
  title: string;
  revoked: boolean;
  statusLabel: string;
  rows: readonly { label: string; value: string }[];
  /** Only a purchase has an order. */
  onOpenOrder?: () => void;
}

const DAY_SECONDS = 86_400;

const SOURCE_WORDS = new Map([
  ['PURCHASE', '购买'],
  ['MANUAL', '人工发放'],
]);

const STATUS_LABELS = new Map([
  ['APPLIED', '已生效'],
  ['REVOKED', '已撤销'],
]);

/**
 * A missing time reads as a dash, so the row keeps its place.
 */
const timeText = (time: string | null) => formatRedeemedAt(time) || '—';

function durationText(duration: SubscriptionHistoryEntry['duration']): string {
  if (!duration) return '—';
  const { unit, count } = duration;
  // Whole years read as years: 24 months become 2年, while 18 stay 18个月.
  if (unit === 'CALENDAR_MONTH') return count % 12 === 0 ? `${count / 12}年` : `${count}个月`;
  if (unit === 'DAY') return `${count}天`;
  if (unit !== 'SECOND') return `${count} ${unit}`;
  // Seconds that make whole days read as days. Others are rounded to hours, so 90000 read as 25小时,
  // and at least 1 is shown.
  return count % DAY_SECONDS === 0 ? `${count / DAY_SECONDS}天` : `${Math.max(1, Math.round(count / 3600))}小时`;
}

function paymentRows(payment: SubscriptionHistoryEntry['payment']): HistoryCard['rows'] {
  if (!payment) return [];
  return [
    { label: '金额', value: formatAmount(payment.amount, payment.currencyCode) },
    { label: '支付方式', value: payMethodLabel(payment.paymentMethod) },
    { label: '付款时间', value: timeText(payment.paidAt) },
  ];
}

export function historyCard(entry: SubscriptionHistoryEntry, onOpenOrder: () => void): HistoryCard {
  const { sourceType, productId, status } = entry;
  const isPurchase = sourceType === 'PURCHASE';
  // A product id on another kind of grant is ignored, and the title then names the membership.
  const product = isPurchase && productId ? genericProductName(productId) : '会员';
  return {
    key: entry.grantId,
    title: `${SOURCE_WORDS.get(sourceType) ?? sourceType} · ${product}`,
    revoked: status === 'REVOKED',
    statusLabel: STATUS_LABELS.get(status) ?? status,
    rows: [
      { label: '增加有效期', value: durationText(entry.duration) },
      { label: '实际开通时间', value: timeText(entry.grantedAt) },
      { label: '变更后到期', value: timeText(entry.validUntilAfterGrant) },
      ...(isPurchase ? paymentRows(entry.payment) : []),
    ],
    ...(isPurchase && { onOpenOrder }),
  };
}
