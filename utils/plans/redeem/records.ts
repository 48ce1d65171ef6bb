import { asRecord, type JsonRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { getMemberRedeemRecords, type MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { toFiniteNumber } from './number';

export interface RedeemRecord {
  code: string;
  grantedMb: number;
  redeemedAt?: string;
  usedMb?: number;
  remainingMb?: number;
  expiresAt?: string;
  status?: string;
}

export interface RedeemRecordsResult {
  ok: boolean;
  /** In the service's order, used ones included. */
  records: readonly RedeemRecord[];
  totalRemainingMb: number;
  /** When the first of the records that still grant traffic ends. */
  nextExpiresAt: string | null;
  /** "local": summed up here. "bo": as the service sent it. Absent after a failure. */
  remainingFrom?: 'local' | 'bo' | 'bo-coerced' | 'bo-unparsable';
}

const FAILED: RedeemRecordsResult = { ok: false, records: [], totalRemainingMb: 0, nextExpiresAt: null };
const ENDED_STATUSES = ['depleted', 'exhausted', 'expired'];

const numberOf = (value: unknown) => toFiniteNumber(value) ?? 0;
const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

function readMemberRecord(item: unknown): RedeemRecord {
  const { promoCode, grantedMb, createdAt, usedMb, validUntil, status } = asRecord(item) ?? {};
  return {
    code: textOf(promoCode) ?? '',
    grantedMb: numberOf(grantedMb),
    redeemedAt: textOf(createdAt),
    usedMb: usedMb == null ? undefined : numberOf(usedMb),
    expiresAt: textOf(validUntil),
    status: textOf(status),
  };
}

function recordRemaining({ remainingMb, grantedMb, usedMb }: RedeemRecord): number {
  return Math.max(0, remainingMb ?? grantedMb - (usedMb ?? 0));
}

export function isRecordActive(record: RedeemRecord, now = Date.now()): boolean {
  const { status, expiresAt } = record;
  if (status !== undefined && ENDED_STATUSES.includes(status)) return false;
  return recordRemaining(record) > 0 && !(Date.parse(expiresAt ?? '') <= now);
}

function remainingOf(told: unknown, sum: number): Pick<RedeemRecordsResult, 'totalRemainingMb' | 'remainingFrom'> {
  if (told == null) return { totalRemainingMb: sum, remainingFrom: 'local' };
  const number = toFiniteNumber(told);
  if (number === null) return { totalRemainingMb: 0, remainingFrom: 'bo-unparsable' };
  return { totalRemainingMb: Math.max(0, number), remainingFrom: typeof told === 'number' ? 'bo' : 'bo-coerced' };
}

function buildRecordsResult(records: readonly RedeemRecord[], told: unknown): RedeemRecordsResult {
  const now = Date.now();
  const active = records.filter((record) => isRecordActive(record, now));
  const sum = active.reduce((total, record) => total + recordRemaining(record), 0);
  const ends = active.flatMap(({ expiresAt }) => (expiresAt && !Number.isNaN(Date.parse(expiresAt)) ? [expiresAt] : []));
  const [first = null] = ends.sort((a, b) => Date.parse(a) - Date.parse(b));
  return { ok: true, records, nextExpiresAt: first, ...remainingOf(told, sum) };
}

function finish(outcome: string, result: RedeemRecordsResult, more: JsonRecord = {}): RedeemRecordsResult {
  logApp('info', '[VPN-65] fetchRedeemRecords', {
    outcome,
    lane: 'member',
    ok: result.ok,
    recordCount: result.records.length,
    remainingMb: result.totalRemainingMb,
    remainingFrom: result.remainingFrom ?? null,
    nextExpiresAt: result.nextExpiresAt,
    ...more,
  });
  return result;
}

function readReply({ ok, httpStatus, errorCode, code, data }: MemberApiResult): RedeemRecordsResult {
  const facts = asRecord(data);
  const records = facts?.['records'];
  if (ok && facts && Array.isArray(records)) {
    return finish('member-ok', buildRecordsResult(records.map(readMemberRecord), facts['remainingMb']));
  }
  return finish('member-fetch-failed', FAILED, {
    httpStatus,
    errorCode,
    boCode: code,
    hasData: data !== null,
    recordsIsArray: Array.isArray(records),
  });
}

/** The codes that the member redeemed, and the free traffic that is left of them. Never rejects. */
export async function fetchRedeemRecords(): Promise<RedeemRecordsResult> {
  const result = await callWithMemberAuth(getMemberRedeemRecords);
  return result.errorCode === 'NO_MEMBER_TOKEN' ? finish('member-no-token', FAILED) : readReply(result);
}
