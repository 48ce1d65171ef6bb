import { APP_PAYMENT_ENABLED, noteServerReject } from '@/utils/commerce/payment-switch';
import { asFiniteNumber, asRecord, asText, asTextOrNumber } from '@/utils/common/check';
import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { logApp } from '@/utils/logger';
import { previewCheckout, type MemberApiResult, type OrderDraft } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';
import { readDraft } from './draft';
import { paymentOffResult } from './entrance';
import { throttledFor } from './replies';

/** A purchase that the service has priced, and holds for a while. */
export interface CheckoutPreview {
  checkoutId: string;
  /** By the clock of `serverTime`. */
  expiresAt: string | null;
  serverTime: string | null;
  /** The draft as the service holds it. */
  input: OrderDraft;
  amount: string | number;
  effectKind: string | null;
  /** What a traffic reset restores, and until when. */
  quotaSnapshot: { version: number | null; resetPolicy: { periodQuotaBytes: string | null } };
  quotaValidUntil: string | null;
  /** When a plan would end once it is paid. */
  estimatedSubscriptionValidUntil: string | null;
}

/** The preview that a good reply holds. */
export function readPreview({ ok, data }: MemberApiResult): CheckoutPreview | null {
  const facts = ok ? asRecord(data) : null;
  const checkoutId = asText(facts?.['checkoutId']);
  if (!facts || !checkoutId) return null;
  const snapshot = asRecord(facts['quotaSnapshot']);
  return {
    checkoutId,
    expiresAt: asText(facts['expiresAt']),
    serverTime: asText(facts['serverTime']),
    input: readDraft(facts['input']),
    amount: asTextOrNumber(facts['amount']) ?? '',
    effectKind: asText(facts['effectKind']),
    quotaSnapshot: {
      version: asFiniteNumber(snapshot?.['version']),
      resetPolicy: { periodQuotaBytes: asText(asRecord(snapshot?.['resetPolicy'])?.['periodQuotaBytes']) },
    },
    quotaValidUntil: asText(facts['quotaValidUntil']),
    estimatedSubscriptionValidUntil: asText(facts['estimatedSubscriptionValidUntil']),
  };
}

/** Makes no order, so it needs neither the lock nor a record. `readPreview` tells what came. */
export async function previewPurchase(draft: OrderDraft): Promise<MemberApiResult> {
  if (!APP_PAYMENT_ENABLED) return paymentOffResult();
  const deviceId = await getDeviceFingerprint();
  const res = await callWithMemberAuth((token) => previewCheckout(token, { ...draft, deviceId }));
  const errCode = purchaseErrorCode(res);
  logApp(res.ok ? 'info' : 'warn', '[PURCHASE] checkout.preview', {
    product: draft.productId,
    httpStatus: res.httpStatus,
    errCode,
    outcome: res.ok ? 'ok' : 'error',
    retryAfter: throttledFor(res),
  });
  noteServerReject(errCode, 'order');
  return res;
}
