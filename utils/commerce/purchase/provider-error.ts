/*
 * Settles a create request that failed at the payment provider. It stores the attempt with the
 * error, looks for an order the service may have made, and hands that order back with the error,
 * so that the caller can show both.
 */
import { providerCodeOf, submittedOrderIdOf, type CreateErrorKind } from '@/utils/commerce/provider-errors';
import { logApp } from '@/utils/logger';
import type { MemberApiResult } from '@/utils/member-api';
import { recordOrder, type Attempt } from './attempt';
import { lookUp, lookupFacts } from './lookup';
import { savePending } from './pending';
import type { PurchaseSubmitResult } from './submit-result';

/** The payment could not be set up at the provider, but the service may have made the order first. */
export async function settleCreateError(
  { record, tag }: Attempt,
  res: MemberApiResult,
  kind: CreateErrorKind,
): Promise<PurchaseSubmitResult> {
  const named = submittedOrderIdOf(res.data);
  const refused = { ...record, orderId: named ?? record.orderId, lastCode: kind };
  // Saved before the lookup, so that an order id named in the reply is kept even if the lookup
  // fails.
  await savePending(refused, tag);
  const providerCode = providerCodeOf(res.data);
  const outcome = providerCode === null ? 'no_provider_code' : `provider_${providerCode}`;
  logApp('warn', '[PURCHASE] create.reject', { errCode: kind, httpStatus: res.httpStatus, outcome, orderId: named });

  const lookup = await lookUp(refused, tag);
  const original = lookup.order;
  logApp(original ? 'info' : 'warn', '[PURCHASE] create.lookup', {
    ...lookupFacts(lookup),
    ...(lookup.res.httpStatus === 404 && { outcome: 'not_found' }),
    cause: refused.orderId === null ? 'attempt' : 'id',
    payStatus: original?.paymentStatus ?? null,
  });
  // Built on `refused`, so the record of an order that is still open keeps the error as its
  // lastCode.
  if (original) await recordOrder(refused, original, tag);
  return { kind: 'error', code: kind, res, uncertain: true, original };
}
