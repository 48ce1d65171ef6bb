import { readOrder, type PaymentOrder } from '@/utils/commerce/purchase';
import { asList, asRecord, asText } from '@/utils/common/check';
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

export function readOrderPage({ ok, data }: MemberApiResult): OrderPage | null {
  if (!ok) return null;
  const page = asRecord(data);
  const items = asList(page?.['items']).flatMap((item) => readOrder(item) ?? []);
  return { items, nextCursor: asText(page?.['nextCursor']) };
}
