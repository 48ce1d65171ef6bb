import { asOrderId } from '@/utils/commerce/order-id';
import { asFiniteNumber, asRecord, asText, asTextOrNumber } from '@/utils/common/check';
import type { MemberApiResult, OrderDraft } from '@/utils/member-api';

/** Undefined when the service does not speak of it, null when it says that there is none yet. */
type Told = string | null | undefined;

export interface PaymentOrder extends Pick<OrderDraft, 'productId' | 'planVersion' | 'paymentMethod'> {
  orderId: number;
  /** The number that the member sees, and gives to support. */
  merchantOrderId: string;
  amount: string | number;
  currency: string;
  createdAt: string | null;
  /** "OPEN_UNPAID", "CREATE_UNKNOWN", "VERIFYING", "PAID", "PAYMENT_FAILED", "EXPIRED" or another word. */
  paymentStatus: string;
  /** "NOT_APPLIED", "PENDING", "FAILED", "APPLIED" or another word. */
  entitlementStatus: string;
  /** "AVAILABLE" or "PARTIAL". */
  dataStatus: Told;
  grantStatus: Told;
  effectKind: string | null;
  /** Why a paid traffic reset was not applied. */
  nonApplicationReason: string | null;
  /** Null when the service gives no list; an empty one offers nothing. */
  availableActions: readonly unknown[] | null;
  cashierUrl: string | null;
  /** The deadline for paying, by the clock of `serverTime`. */
  expiresAt: string | null;
  serverTime: string | null;
  providerConfirmedAt: Told;
  appliedAt: Told;
  grantId: string | number | null;
  /** The first version of the member's subscription that holds the purchase. */
  appliedSubscriptionVersion: number | null;
  quotaResetGenerationId: string | number | null;
  quotaAppliedAt: string | null;
}

/** A value of the wrong type is still something said: it must not pass for silence. */
function readTold(value: unknown): Told {
  return value === undefined || value === null || typeof value === 'string' ? value : JSON.stringify(value);
}

/** Null for anything without an order id. */
export function readOrder(data: unknown): PaymentOrder | null {
  const facts = asRecord(data);
  const orderId = asOrderId(facts?.['orderId']);
  if (!facts || orderId === null) return null;
  const { availableActions } = facts;
  return {
    orderId,
    merchantOrderId: asText(facts['merchantOrderId']) ?? '',
    productId: asText(facts['productId']) ?? '',
    planVersion: asTextOrNumber(facts['planVersion']),
    paymentMethod: asText(facts['paymentMethod']) ?? '',
    amount: asTextOrNumber(facts['amount']) ?? '',
    currency: asText(facts['currency']) ?? '',
    createdAt: asText(facts['createdAt']),
    paymentStatus: asText(facts['paymentStatus']) ?? '',
    entitlementStatus: asText(facts['entitlementStatus']) ?? '',
    dataStatus: readTold(facts['dataStatus']),
    grantStatus: readTold(facts['grantStatus']),
    effectKind: asText(facts['effectKind']),
    nonApplicationReason: asText(facts['nonApplicationReason']),
    availableActions: Array.isArray(availableActions) ? availableActions : null,
    cashierUrl: asText(facts['cashierUrl']),
    expiresAt: asText(facts['expiresAt']),
    serverTime: asText(facts['serverTime']),
    providerConfirmedAt: readTold(facts['providerConfirmedAt']),
    appliedAt: readTold(facts['appliedAt']),
    grantId: asTextOrNumber(facts['grantId']),
    appliedSubscriptionVersion: asFiniteNumber(facts['appliedSubscriptionVersion']),
    quotaResetGenerationId: asTextOrNumber(facts['quotaResetGenerationId']),
    quotaAppliedAt: asText(facts['quotaAppliedAt']),
  };
}

/** The order that a good reply holds. */
export function orderIn({ ok, data }: MemberApiResult): PaymentOrder | null {
  return ok ? readOrder(data) : null;
}
