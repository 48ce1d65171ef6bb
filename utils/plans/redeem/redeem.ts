import { BRAND_FEATURES } from '@/utils/brand';
import { asRecord, asText, asTrimmedText, type JsonRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { markMemberEntitlementChanged, redeemMember } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { requestMemberReticket } from '@/utils/member-connection/reticket';
import { postDeviceCode } from './anonymous-lane';
import { classifyBoMessage, normalizeErrorCode, redeemErrorMessage, type RedeemErrorCode } from './errors';
import { toNumber } from './number';

interface RedeemGrant {
  grantedMb: number;
  /** All free traffic that there is now. */
  balanceMb: number;
  /** Empty when the service tells no end. */
  expiresAt: string;
}

export type RedeemResult = { ok: true; data: RedeemGrant } | { ok: false; code: RedeemErrorCode; message: string };

function granted({ grantedMb, remainingMb, validUntil }: JsonRecord): RedeemResult {
  return {
    ok: true,
    data: { grantedMb: toNumber(grantedMb), balanceMb: toNumber(remainingMb), expiresAt: asText(validUntil) ?? '' },
  };
}

function failed(code: RedeemErrorCode, message = redeemErrorMessage(code)): RedeemResult {
  return { ok: false, code, message };
}

async function redeemAsMember(promoCode: string): Promise<RedeemResult> {
  const result = await callWithMemberAuth((token) => redeemMember(token, promoCode));
  if (result.errorCode === 'NO_MEMBER_TOKEN') return failed('NEED_LOGIN');
  const data = result.ok ? asRecord(result.data) : null;
  if (!data) {
    const code = normalizeErrorCode(result.errorCode);
    logApp('warn', 'member 兌換失敗', { code });
    return failed(code);
  }
  logApp('info', 'member 兌換成功', { grantedMb: data['grantedMb'], remainingMb: data['remainingMb'] });
  markMemberEntitlementChanged();
  requestMemberReticket('redeem');
  return granted(data);
}

function readDeviceRefusal(body: JsonRecord): RedeemResult {
  const data = asRecord(body['data']);
  const named = normalizeErrorCode(data?.['errorCode'] ?? data?.['error'] ?? body['error']);
  const message = asTrimmedText(body['msg']);
  if (named !== 'UNKNOWN' || message === null) return failed(named);
  const worded = classifyBoMessage(message);
  return worded ? failed(worded) : failed('UNKNOWN', message);
}

async function redeemAsDevice(promoCode: string): Promise<RedeemResult> {
  const reply = await postDeviceCode(promoCode).catch(() => null);
  if (!reply) return failed('NETWORK');
  const body = asRecord(await reply.json().catch(() => null)) ?? {};
  const data = asRecord(body['data']);
  return reply.ok && body['code'] === 0 && data ? granted(data) : readDeviceRefusal(body);
}

/** Turns a code into free traffic. Never rejects: a failure carries the text to show. */
export async function redeemPromoCode(input: string | null): Promise<RedeemResult> {
  const promoCode = asTrimmedText(input);
  if (promoCode === null) return failed('INVALID');
  return BRAND_FEATURES.memberAuthEnabled ? redeemAsMember(promoCode) : redeemAsDevice(promoCode);
}
