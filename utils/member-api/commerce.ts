import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { request, requestItem } from './request';
import type { MemberApiResult } from './result';
import { MEMBER_TICKET_VERSION_MIN } from './ticket-version';

/** The form of a traffic reset's preview that the app understands. */
export const RESET_CONTRACT_VERSION = 3;

const PAGE_SIZE = 20;

export interface OrderDraft {
  productId: string;
  /** These two go back as the product list gave them. */
  planVersion: string | number | null;
  priceSnapshotId: string | number | null;
  paymentMethod: string;
  locale: string;
}

export interface CheckoutOrder {
  checkoutId: string;
  deviceId: string;
  idempotencyKey: string;
}

function getPage(token: string, path: string, cursor: string | null | undefined): Promise<MemberApiResult> {
  const from = cursor ? `&cursor=${encodeURIComponent(cursor)}` : '';
  return request('GET', `${path}?limit=${PAGE_SIZE}${from}`, { token });
}

export function redeemMember(token: string, code: string): Promise<MemberApiResult> {
  const options = { token, ticketVersion: MEMBER_TICKET_VERSION_MIN, body: { code: code.trim() } };
  return request('POST', '/api/v1/member/redeem', options);
}

export function getMemberRedeemRecords(token: string): Promise<MemberApiResult> {
  return request('GET', '/api/v1/member/redeem/records', { token, ticketVersion: MEMBER_TICKET_VERSION_MIN });
}

export function getSubscriptionProducts(token: string, locale: string): Promise<MemberApiResult> {
  return request('GET', `/api/v1/subscription/products?locale=${encodeURIComponent(locale)}`, { token });
}

export async function createPaymentOrder(
  token: string,
  draft: OrderDraft,
  idempotencyKey: string,
  givenDeviceId?: string,
): Promise<MemberApiResult> {
  const { productId, planVersion, priceSnapshotId, paymentMethod, locale } = draft;
  const deviceId = givenDeviceId ?? (await getDeviceFingerprint());
  const order = { productId, planVersion, priceSnapshotId, paymentMethod, deviceId, idempotencyKey, locale };
  return request('POST', '/api/v1/payment-orders', { token, body: order });
}

export function previewCheckout(token: string, draft: OrderDraft & { deviceId: string }): Promise<MemberApiResult> {
  const { productId, planVersion, priceSnapshotId, paymentMethod, deviceId, locale } = draft;
  const body = {
    ...(productId === 'TRAFFIC_RESET' && { resetContractVersion: RESET_CONTRACT_VERSION }),
    productId,
    planVersion,
    priceSnapshotId,
    paymentMethod,
    deviceId,
    locale,
  };
  return request('POST', '/api/v1/payment-orders/preview', { token, body });
}

export function createCheckoutOrder(token: string, order: CheckoutOrder): Promise<MemberApiResult> {
  const { checkoutId, deviceId, idempotencyKey } = order;
  return request('POST', '/api/v1/payment-orders', { token, body: { checkoutId, deviceId, idempotencyKey } });
}

export function getPaymentOrder(token: string, orderId: string): Promise<MemberApiResult> {
  return requestItem('GET', '/api/v1/payment-orders', orderId, token);
}

/** The order that an earlier attempt with this key may have made. */
export function getPaymentAttempt(token: string, idempotencyKey: string): Promise<MemberApiResult> {
  return requestItem('GET', '/api/v1/payment-orders/by-attempt', idempotencyKey, token);
}

export function listPaymentOrders(token: string, cursor?: string | null): Promise<MemberApiResult> {
  return getPage(token, '/api/v1/payment-orders', cursor);
}

export function getPaymentConfig(token: string): Promise<MemberApiResult> {
  return request('GET', '/api/v1/member/payment-config', { token });
}

export function getMySubscription(token: string): Promise<MemberApiResult> {
  return request('GET', '/api/v1/me/subscription', { token });
}

export function getSubscriptionHistory(token: string, cursor?: string | null): Promise<MemberApiResult> {
  return getPage(token, '/api/v1/me/subscription/history', cursor);
}

export function getMyUsage(token: string): Promise<MemberApiResult> {
  return request('GET', '/api/v1/me/subscription/usage', { token });
}
