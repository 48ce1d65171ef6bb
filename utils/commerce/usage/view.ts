/*
 * Shapes the usage state into the rows and labels of the usage page. usageView has quotaView judge
 * the raw figures once, and the kind, the rows and the reset label all follow from that one
 * result.
 */
import { formatQuotaBytes, quotaView, type QuotaView } from '@/utils/plans/quota';
import { formatRedeemedAt } from '@/utils/plans/redeem';
import type { UsageState } from './flow';

export interface UsageRow {
  key: string;
  label: string;
  value: string;
  big: boolean;
  danger: boolean;
}

export interface UsageView {
  state: UsageState['state'];
  /** "none": the account has no amount for each period. */
  kind: 'none' | 'expired' | 'period';
  rows: readonly UsageRow[];
  exhausted: boolean;
  /** Given while a reset may be bought. */
  resetLabel: string | null;
}

function bytesRow(key: string, label: string, bytes: string | null, danger = false): UsageRow {
  return { key, label, value: formatQuotaBytes(bytes) ?? '统计中', big: true, danger };
}

function timeRow(key: string, label: string, time: string | null): UsageRow {
  return { key, label, value: formatRedeemedAt(time) || '—', big: false, danger: false };
}

function buildUsageRows(view: QuotaView, validUntil: string | null): UsageRow[] {
  const plan = timeRow('package', '套餐到期', validUntil);
  // An ended plan keeps only its end date; the figures of its period are left out.
  if (view.expired) return [plan];
  // The refresh row is the only one that can be absent; the others show a placeholder when their
  // value is unknown.
  return [
    bytesRow('used', '本期累计已用', view.usedBytes),
    bytesRow('available', '可用流量', view.availableBytes, view.exhausted),
    ...(view.nextRefreshAt ? [timeRow('refresh', '下次自动更新', view.nextRefreshAt)] : []),
    timeRow('validUntil', '本期流量可用至', view.quotaValidUntil),
    plan,
  ];
}

export function usageView({ state, usage, subscription, resetPrice }: UsageState): UsageView {
  const view = quotaView(usage, subscription);
  if (!view.policy150) return { state, kind: 'none', rows: [], exhausted: false, resetLabel: null };
  // A price of 12 gives '12元重置流量'; without one the label names only the action, since eligibility
  // does not depend on the price.
  const resetLabel = resetPrice === null ? '重置流量' : `${resetPrice}元重置流量`;
  return {
    state,
    kind: view.expired ? 'expired' : 'period',
    rows: buildUsageRows(view, subscription?.validUntil ?? null),
    exhausted: view.exhausted,
    resetLabel: view.resetEligible ? resetLabel : null,
  };
}
