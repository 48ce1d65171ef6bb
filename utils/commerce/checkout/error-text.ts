/*
 * Turns the code and reply of a refused preview or submit into the words the member reads.
 * errorText asks the provider's error kinds first, then handles the codes whose words depend on
 * the reply, and looks up what remains in TEXTS. The quota reasons have a map of their own because
 * a code found there also marks the purchase as blocked, and the view words its own block from the
 * same map. Nothing here changes any state.
 */
import { openOrderLimitText } from '@/utils/commerce/order-view';
import { PAYMENT_DISABLED } from '@/utils/commerce/payment-switch';
import { createErrorKind, createErrorText } from '@/utils/commerce/provider-errors';
import {
  IDEMPOTENCY_CONFLICT,
  ORDER_PENDING_RECOVERY,
  PENDING_UNCERTAIN,
  rateLimitRetryAfter,
} from '@/utils/commerce/purchase';
import type { MemberApiResult } from '@/utils/member-api';

/**
 * Doubles as a marker: shownText compares against this constant to see that a code got no words of
 * its own.
 */
export const ORDER_FAILED_TEXT = '下单失败，请稍后重试。';
export const ORDER_EXISTS_TEXT = '已有一笔处理中的订单，请查看购买记录，勿重复付款。';
export const RESET_AMOUNT_UNKNOWN_TEXT = '本次重置流量暂时无法确认，请稍后再试。';
const PRODUCT_UNAVAILABLE_TEXT = '套餐或支付方式暂不可用，请重新查看套餐。';

/** Reasons in the member's quota, which no new try on this screen can lift. */
export const QUOTA_BLOCK_TEXTS: ReadonlyMap<unknown, string> = new Map([
  ['QUOTA_NOT_EXHAUSTED', '当期流量尚未用完，暂不能购买重置包。'],
  ['SUBSCRIPTION_EXPIRED', '套餐已到期，请先续费。'],
  ['QUOTA_UNAVAILABLE', '流量数据统计中，请稍后再试。'],
  ['QUOTA_POLICY_UNAVAILABLE', '流量额度暂不可用，请稍后再试。'],
  ['POLICY_TRANSITION_REQUIRED', '目前订阅政策不适用此商品，暂无法购买。'],
]);

/**
 * The quota texts are spread first, so a later entry with the same key would replace one here but
 * not in QUOTA_BLOCK_TEXTS.
 */
const TEXTS: ReadonlyMap<unknown, string> = new Map([
  ...QUOTA_BLOCK_TEXTS,
  ['PRODUCT_UNAVAILABLE', PRODUCT_UNAVAILABLE_TEXT],
  ['PURCHASE_SNAPSHOT_INCOMPLETE', PRODUCT_UNAVAILABLE_TEXT],
  ['PAYMENT_METHOD_UNAVAILABLE', '该支付方式暂不可用，请选择其他支付方式。'],
  ['RESET_CONTRACT_UPGRADE_REQUIRED', '当前版本暂不支持购买流量重置包，请更新到最新版本。'],
  [PAYMENT_DISABLED, '购买功能暂未开放。'],
  [IDEMPOTENCY_CONFLICT, '订单状态已变更，请查看购买记录。'],
  [ORDER_PENDING_RECOVERY, '订单正在处理中，请查看购买记录，勿重复下单。'],
  [PENDING_UNCERTAIN, '上一笔订单结果尚未确认，请先到购买记录查看，勿重复下单。'],
  ['DEVICE_NOT_AUTHORIZED', '当前装置未授权，请重新登录。'],
  ['CHECKOUT_ALREADY_SUBMITTED', ORDER_EXISTS_TEXT],
  ['QUOTA_RESET_PAYMENT_PENDING', ORDER_EXISTS_TEXT],
  ['CHECKOUT_PREVIEW_RATE_LIMITED', '操作过于频繁，请稍后再试。'],
  ['NETWORK_ERROR', '网络连接失败，请检查网络后重试。'],
  ['NO_MEMBER_TOKEN', '登录状态已失效，请重新登录。'],
]);

/** The terms have changed since they were shown, and a new confirmation helps. */
export function isStaleCode(code: string | null): boolean {
  return code === 'CHECKOUT_STALE' || code === 'QUOTA_GENERATION_CHANGED' || code === 'CHECKOUT_REQUIRED';
}

export const isQuotaBlockCode = (code: string | null): boolean => QUOTA_BLOCK_TEXTS.has(code);

function rateLimitText(reply: MemberApiResult): string {
  const seconds = rateLimitRetryAfter(reply);
  // Rounds up, so 61 seconds read as 2 minutes, and 0 seconds still read as 1. Without a known
  // wait the sentence is left out.
  const wait = seconds == null ? '' : `请约${Math.max(1, Math.ceil(seconds / 60))}分钟后再试。`;
  return `滚动24小时内建单次数已达上限。${wait}`;
}

/** Words a refusal. Null for a revoked device, whose member is on his way to the sign-in screen already. */
export function errorText(code: string | null, reply: MemberApiResult): string | null {
  // The kind is read from the reply's data, so it wins over whatever the code says.
  if (createErrorKind(reply.data)) return createErrorText(reply.data);
  if (isStaleCode(code)) return '购买条件已变更，请重新确认。';
  if (code === 'OPEN_ORDER_LIMIT_REACHED') return openOrderLimitText(reply.data);
  if (code === 'ORDER_CREATE_RATE_LIMITED') return rateLimitText(reply);
  if (code === 'DEVICE_SESSION_REVOKED') return null;
  // A null code is not in the map and ends in the general text, like an unlisted one.
  return TEXTS.get(code) ?? ORDER_FAILED_TEXT;
}
