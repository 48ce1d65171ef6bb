import { BRAND_FEATURES } from '@/utils/brand';
import { asRecord, asText, asTrimmedText, type JsonRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { markMemberEntitlementChanged, redeemMember } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { requestMemberReticket } from '@/utils/member-connection/reticket';
import { postDeviceCode } from './anonymous-lane';
import { classifyBoMessage, normalizeErrorCode, redeemErrorMessage, type RedeemErrorCode } from './errors';
import { followRedeem } from './lost-answer';
import { toNumber } from './number';

interface RedeemGrant {
  grantedMb: number;
  /** All free traffic that there is now. */
  balanceMb: number;
  /** Empty when the service tells no end. */
  expiresAt: string;
}

export type RedeemResult = { ok: true; data: RedeemGrant } | { ok: false; code: RedeemErrorCode; message: string };

/** "lost": the service may have redeemed the code without the app hearing of it. "unsent": nothing left the phone. */
type Answer = RedeemResult | 'lost' | 'unsent';

function granted({ grantedMb, remainingMb, validUntil }: JsonRecord): RedeemResult {
  return {
    ok: true,
    data: { grantedMb: toNumber(grantedMb), balanceMb: toNumber(remainingMb), expiresAt: asText(validUntil) ?? '' },
  };
}

function failed(code: RedeemErrorCode, message = redeemErrorMessage(code)): RedeemResult {
  return { ok: false, code, message };
}

async function redeemAsMember(promoCode: string): Promise<Answer> {
  const result = await callWithMemberAuth((token) => redeemMember(token, promoCode));
  const { ok, httpStatus, errorCode, data } = result;
  if (errorCode === 'NO_MEMBER_TOKEN') return failed('NEED_LOGIN');
  const facts = ok ? asRecord(data) : null;
  if (facts) return granted(facts);
  const code = normalizeErrorCode(errorCode);
  logApp('warn', 'member 兌換失敗', { code });
  if (result.neverSent) return 'unsent';
  const isLost = httpStatus >= 500 || [null, 'TIMEOUT', 'NETWORK_ERROR'].includes(errorCode);
  return code === 'UNKNOWN' && isLost ? 'lost' : failed(code);
}

function readDeviceRefusal(body: JsonRecord): RedeemResult {
  const data = asRecord(body['data']);
  const named = normalizeErrorCode(data?.['errorCode'] ?? data?.['error'] ?? body['error']);
  const message = asTrimmedText(body['msg']);
  if (named !== 'UNKNOWN' || message === null) return failed(named);
  const worded = classifyBoMessage(message);
  return worded ? failed(worded) : failed('UNKNOWN', message);
}

async function redeemAsDevice(promoCode: string): Promise<Answer> {
  const reply = await postDeviceCode(promoCode).catch(() => null);
  const body = asRecord(await reply?.json().catch(() => null));
  if (!reply || !body) return 'lost';
  const data = asRecord(body['data']);
  if (reply.ok && body['code'] === 0) return data ? granted(data) : 'lost';
  const refusal = readDeviceRefusal(body);
  return reply.status >= 500 && !refusal.ok && refusal.code === 'UNKNOWN' ? 'lost' : refusal;
}

function announceGrant({ grantedMb, balanceMb }: RedeemGrant): void {
  logApp('info', 'member 兌換成功', { grantedMb, remainingMb: balanceMb });
  markMemberEntitlementChanged();
  requestMemberReticket('redeem');
}

/** What the service says to a code that it has just redeemed for the same member, too. */
const MAY_BE_OURS: readonly RedeemErrorCode[] = ['REDEEM_LIMIT', 'ACTIVE_EXISTS', 'DEVICE_CAP', 'EXHAUSTED'];

/** When the first answer may have got lost, to the app or to a transport that sent the code again, the records decide. */
async function redeem(promoCode: string, send: (code: string) => Promise<Answer>): Promise<RedeemResult> {
  const { isRepeated, answered, findGrant } = followRedeem(promoCode);
  const reply = await send(promoCode);
  // The one before may have arrived.
  const answer = reply === 'unsent' ? (isRepeated ? 'lost' : failed('UNKNOWN')) : reply;
  const isLost = answer === 'lost';
  const grant = isLost || (!answer.ok && MAY_BE_OURS.includes(answer.code)) ? await findGrant() : null;
  if (grant && grant !== 'unreadable') return { ok: true, data: grant };
  if (isLost || (grant === 'unreadable' && isRepeated)) return failed('UNCONFIRMED');
  answered(answer);
  return answer;
}

/** Turns a code into free traffic. Never rejects: a failure carries the text to show. */
export async function redeemPromoCode(input: string | null): Promise<RedeemResult> {
  const promoCode = asTrimmedText(input);
  if (promoCode === null) return failed('INVALID');
  if (!BRAND_FEATURES.memberAuthEnabled) return redeem(promoCode, redeemAsDevice);
  const result = await redeem(promoCode, redeemAsMember);
  if (result.ok) announceGrant(result.data);
  return result;
}
