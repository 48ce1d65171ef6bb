import { asRecord } from '@/utils/common/check';
import { asOrderId } from './order-id';

/** The payment provider refused to set the payment up. */
export const PAYMENT_PROVIDER_REJECTED = 'PAYMENT_PROVIDER_REJECTED';
/** The provider's answer is still open. */
export const PAYMENT_CREATE_UNKNOWN = 'PAYMENT_CREATE_UNKNOWN';

export type CreateErrorKind = typeof PAYMENT_PROVIDER_REJECTED | typeof PAYMENT_CREATE_UNKNOWN;

export const PROVIDER_ERROR_TEXT: Readonly<Record<string, string>> = {
  101: '付款资料验证失败，请稍后再试。',
  102: '此付款方式暂停服务，请选择其他付款方式。',
  103: '目前的网络环境无法使用此付款服务，请稍后再试。',
  111: '查无此付款订单，请返回购买记录确认。',
  112: '付款订单建立失败，请返回购买记录确认状态。',
  113: '付款订单更新失败，请稍后重新查询状态。',
  117: '付款 QR Code 处理异常，请返回购买记录确认状态。',
  131: '付款服务暂时无法使用，请稍后再试。',
  202: '此付款方式目前无法受理，请稍后再试或选择其他付款方式。',
  301: '付款请求资料有误，请稍后再试。',
  302: '付款服务验证失败，请稍后再试。',
  999: '付款服务暂时异常，请稍后查看订单状态。',
};

export const PROVIDER_UNKNOWN_TEXT = '付款处理暂时异常，请返回购买记录确认状态。';

const PROVIDER_CODE = /^(0|[1-9]\d*)$/;

export function createErrorKind(data: unknown): CreateErrorKind | null {
  const code = asRecord(data)?.['errorCode'];
  return code === PAYMENT_PROVIDER_REJECTED || code === PAYMENT_CREATE_UNKNOWN ? code : null;
}

export function providerCodeOf(data: unknown): string | null {
  if (createErrorKind(data) !== PAYMENT_PROVIDER_REJECTED) return null;
  const code = asRecord(data)?.['providerErrorCode'];
  return typeof code === 'string' && PROVIDER_CODE.test(code) ? code : null;
}

/** The order that a refusal says was made all the same. */
export function submittedOrderIdOf(data: unknown): number | null {
  return asOrderId(asRecord(data)?.['orderId']);
}

/** A member who is asked to choose another method is not also led back to the order he has. */
export function showsOriginalNote(data: unknown): boolean {
  const code = providerCodeOf(data);
  return code !== '102' && code !== '202';
}

export function createErrorText(data: unknown): string {
  return PROVIDER_ERROR_TEXT[providerCodeOf(data) ?? ''] ?? PROVIDER_UNKNOWN_TEXT;
}
