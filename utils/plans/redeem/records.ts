/*
 * Reads the codes that a member or a device has redeemed and works out how much free traffic is
 * left and when the first of it ends. The brand decides the lane; each lane checks its own reply
 * and maps its items to the same record shape, then buildRecordsResult adds them up. Failures
 * become one fixed empty result with ok false, and the outcome word that tells them apart goes to
 * the log, not to the caller.
 */
import { BRAND_FEATURES } from '@/utils/brand';
import { asRecord, optionalText, type JsonRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { getMemberRedeemRecords } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { getDeviceRecords } from './anonymous-lane';
import { toFiniteNumber, toNumber } from './number';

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
  /** "local" and "bo-unparsable": summed up here. "bo": as the service sent it. Absent after a failure. */
  remainingFrom?: 'local' | 'bo' | 'bo-coerced' | 'bo-unparsable';
}

/** What a read brought, and how it went, for the log. */
interface Reading {
  outcome: string;
  result: RedeemRecordsResult;
  details?: JsonRecord;
}

/**
 * Shared by the failing reads, so nobody may write to it.
 */
const FAILED: RedeemRecordsResult = { ok: false, records: [], totalRemainingMb: 0, nextExpiresAt: null };
const ENDED_STATUSES = ['depleted', 'exhausted', 'expired'];

/**
 * No value stays undefined, while one that cannot be read becomes 0.
 */
const amountOf = (value: unknown) => (value == null ? undefined : toNumber(value));

function readMemberRecord(item: unknown): RedeemRecord {
  const { promoCode, grantedMb, createdAt, usedMb, validUntil, status } = asRecord(item) ?? {};
  return {
    code: optionalText(promoCode) ?? '',
    grantedMb: toNumber(grantedMb),
    redeemedAt: optionalText(createdAt),
    usedMb: amountOf(usedMb),
    expiresAt: optionalText(validUntil),
    status: optionalText(status),
  };
}

/**
 * A remainingMb of null is turned into undefined first, because toFiniteNumber reads null as 0 and
 * the record would seem used up. Without a figure, recordRemaining falls back to granted minus
 * used.
 */
function readDeviceRecord(item: unknown): RedeemRecord {
  const { code, grantedMb, redeemedAt, usedMb, remainingMb, validUntil } = asRecord(item) ?? {};
  return {
    code: optionalText(code) ?? '',
    grantedMb: toNumber(grantedMb),
    redeemedAt: optionalText(redeemedAt),
    usedMb: amountOf(usedMb),
    remainingMb: toFiniteNumber(remainingMb ?? undefined) ?? undefined,
    expiresAt: optionalText(validUntil),
  };
}

/**
 * The service's own figure wins; otherwise 1000 granted and 300 used leave 700. More used than
 * granted gives 0, so one record cannot lower the sum of the others.
 */
function recordRemaining({ remainingMb, grantedMb, usedMb }: RedeemRecord): number {
  return Math.max(0, remainingMb ?? grantedMb - (usedMb ?? 0));
}

export function isRecordActive(record: RedeemRecord, now = Date.now()): boolean {
  const { status, expiresAt } = record;
  if (status !== undefined && ENDED_STATUSES.includes(status)) return false;
  // A missing or unreadable end parses to NaN, and NaN <= now is false, so such a record stays
  // active. Writing this as end > now would drop it.
  return recordRemaining(record) > 0 && !(Date.parse(expiresAt ?? '') <= now);
}

function remainingOf(told: unknown, sum: number): Pick<RedeemRecordsResult, 'totalRemainingMb' | 'remainingFrom'> {
  if (told == null) return { totalRemainingMb: sum, remainingFrom: 'local' };
  // Blank text and booleans are kept from toFiniteNumber, which would read them as 0: " 300 "
  // gives 300, while "" falls back to the sum.
  const number = typeof told === 'number' || optionalText(told)?.trim() ? toFiniteNumber(told) : null;
  // A figure that cannot be read is no zero, which would cost the member his tunnel.
  if (number === null) return { totalRemainingMb: sum, remainingFrom: 'bo-unparsable' };
  return { totalRemainingMb: Math.max(0, number), remainingFrom: typeof told === 'number' ? 'bo' : 'bo-coerced' };
}

function buildRecordsResult(records: readonly RedeemRecord[], told: unknown): RedeemRecordsResult {
  const now = Date.now();
  const active = records.filter((record) => isRecordActive(record, now));
  const sum = active.reduce((total, record) => total + recordRemaining(record), 0);
  const ends = active.flatMap(({ expiresAt }) => (expiresAt && !Number.isNaN(Date.parse(expiresAt)) ? [expiresAt] : []));
  // The ends are a new array, so sorting them leaves the records in the service's order.
  const [first = null] = ends.sort((a, b) => Date.parse(a) - Date.parse(b));
  return { ok: true, records, nextExpiresAt: first, ...remainingOf(told, sum) };
}

async function readMemberRecords(): Promise<Reading> {
  const { ok, httpStatus, errorCode, code, data } = await callWithMemberAuth(getMemberRedeemRecords);
  // Checked ahead of the rest so that the log tells a missing session from a failed call.
  if (errorCode === 'NO_MEMBER_TOKEN') return { outcome: 'member-no-token', result: FAILED };
  const { records, remainingMb } = asRecord(data) ?? {};
  const recordsIsArray = Array.isArray(records);
  if (ok && recordsIsArray) {
    return { outcome: 'member-ok', result: buildRecordsResult(records.map(readMemberRecord), remainingMb) };
  }
  const details = { httpStatus, errorCode, boCode: code, hasData: data !== null, recordsIsArray };
  return { outcome: 'member-fetch-failed', result: FAILED, details };
}

async function readDeviceRecords(): Promise<Reading> {
  const reply = await getDeviceRecords().catch(() => null);
  if (!reply) return { outcome: 'anon-fetch-threw', result: FAILED };
  const json = await reply.json().catch(() => undefined);
  // JSON has no undefined, so it marks a body that could not be parsed; a body of null goes on and
  // fails the envelope check.
  if (json === undefined) return { outcome: 'anon-json-threw', result: FAILED };
  const { code, data } = asRecord(json) ?? {};
  const { records, remainingMb } = asRecord(data) ?? {};
  if (reply.ok && code === 0 && Array.isArray(records)) {
    return { outcome: 'anon-ok', result: buildRecordsResult(records.map(readDeviceRecord), remainingMb) };
  }
  return { outcome: `anon-bad-envelope-http${reply.status}`, result: FAILED };
}

/** The codes that were redeemed, and the free traffic that is left of them. Never rejects. */
export async function fetchRedeemRecords(): Promise<RedeemRecordsResult> {
  const lane = BRAND_FEATURES.memberAuthEnabled ? 'member' : 'anon';
  const { outcome, result, details } = await (lane === 'member' ? readMemberRecords() : readDeviceRecords());
  logApp('info', '[VPN-65] fetchRedeemRecords', {
    outcome,
    lane,
    ok: result.ok,
    recordCount: result.records.length,
    remainingMb: result.totalRemainingMb,
    remainingFrom: result.remainingFrom ?? null,
    nextExpiresAt: result.nextExpiresAt,
    ...details,
  });
  return result;
}
