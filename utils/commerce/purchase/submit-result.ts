import { failedResult, type MemberApiResult } from '@/utils/member-api';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';
import type { PaymentOrder } from './order';

export interface SubmitError {
  kind: 'error';
  code: string | null;
  res: MemberApiResult;
  /** An order may exist: the member must look at his orders before he buys again. */
  uncertain: boolean;
  /** After an error of the payment provider: the order that the attempt made all the same. */
  original?: PaymentOrder | null;
}

export type PurchaseSubmitResult =
  /** `isEarlier`: the tap found the order of one before it, and made none. */
  | { kind: 'ok'; order: PaymentOrder; isEarlier?: true }
  /** The service holds an order for this checkout already. */
  | { kind: 'existing'; orderId: number; code: string }
  /** The request may have landed. */
  | { kind: 'unknown'; cause: 'timeout' | 'server' }
  | SubmitError;

export function submitError(res: MemberApiResult, { uncertain }: { uncertain: boolean }): SubmitError {
  return { kind: 'error', code: purchaseErrorCode(res), res, uncertain };
}

/** An error that the app finds by itself, without a reply. */
export function localError(code: string, doubt: { uncertain: boolean }): SubmitError {
  return submitError(failedResult(code), doubt);
}

export function unknownResult({ errorCode }: MemberApiResult): PurchaseSubmitResult {
  return { kind: 'unknown', cause: errorCode === 'TIMEOUT' ? 'timeout' : 'server' };
}
