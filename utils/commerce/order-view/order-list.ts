import { readOrder, type PaymentOrder } from '@/utils/commerce/purchase';
import { asRecord, asText } from '@/utils/common/check';
import { listPaymentOrders, type MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';

interface OrderPage {
  items: PaymentOrder[];
  /** Null on the last page. */
  nextCursor: string | null;
}

/** Asks for a page of the member's orders; `readOrderPage` tells what came. */
export function fetchOrders(cursor?: string | null): Promise<MemberApiResult> {
  return callWithMemberAuth((token) => listPaymentOrders(token, cursor));
}

/** Null also for a good reply without a list: that does not say that there are no orders. */
export function readOrderPage({ ok, data }: MemberApiResult): OrderPage | null {
  const { items, nextCursor } = asRecord(data) ?? {};
  if (!ok || !Array.isArray(items)) return null;
  return { items: items.flatMap((item) => readOrder(item) ?? []), nextCursor: asText(nextCursor) };
}
