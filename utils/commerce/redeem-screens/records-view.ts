/*
 * Turns the state of the records screen into texts and flags to show. Each row is judged by
 * openedAt and not by the current time, so the same state gives the same view. Loading and failure
 * share the dash in place of a figure and differ only in their flags.
 */
import {
  formatRedeemedAt,
  formatTrafficMb,
  formatTrafficParts,
  formatValidDuration,
  isRecordActive,
  type RedeemRecord,
} from '@/utils/plans/redeem';
import type { RedeemRecordsState } from './records';

export interface RedeemRecordRow {
  code: string;
  desc: string;
  time: string;
  status: 'active' | 'used' | 'expired';
}

export interface RedeemRecordsView {
  quotaValue: string;
  quotaUnit: string;
  /** Whether any free traffic is left; null while that is not known. */
  quotaActive: boolean | null;
  records: readonly RedeemRecordRow[];
  loading: boolean;
  loadFailed: boolean;
}

/**
 * A missing or unreadable expiry parses to NaN, and NaN <= now is false, so such a record counts
 * as exhausted unless its status says expired. An expiry equal to now has expired.
 */
function recordStatus(record: RedeemRecord, now: number): 'active' | 'expired' | 'exhausted' {
  if (isRecordActive(record, now)) return 'active';
  return record.status === 'expired' || Date.parse(record.expiresAt ?? '') <= now ? 'expired' : 'exhausted';
}

/**
 * The time shown is that of redeeming, or failing that the expiry, or else a dash.
 */
function recordRow(record: RedeemRecord, now: number): RedeemRecordRow {
  const { code, grantedMb, redeemedAt, expiresAt } = record;
  const status = recordStatus(record, now);
  const words = { active: `有效 ${formatValidDuration(expiresAt, now)}`, expired: '已过期', exhausted: '已使用完毕' };
  return {
    code,
    desc: `获得 ${formatTrafficMb(grantedMb)} ｜ ${words[status]}`,
    time: formatRedeemedAt(redeemedAt) || formatRedeemedAt(expiresAt) || '—',
    status: status === 'exhausted' ? 'used' : status,
  };
}

export function redeemRecordsView({ result, openedAt }: RedeemRecordsState): RedeemRecordsView {
  const loading = result === null;
  // A zero here would tell the member that his traffic is used up.
  if (!result?.ok) return { quotaValue: '—', quotaUnit: '', quotaActive: null, records: [], loading, loadFailed: !loading };
  const { value, unit } = formatTrafficParts(result.totalRemainingMb);
  return {
    quotaValue: value,
    quotaUnit: unit,
    quotaActive: result.totalRemainingMb > 0,
    records: result.records.map((record) => recordRow(record, openedAt)),
    loading,
    loadFailed: false,
  };
}
