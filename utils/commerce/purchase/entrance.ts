import { APP_PAYMENT_ENABLED, PAYMENT_DISABLED } from '@/utils/commerce/payment-switch';
import { logApp } from '@/utils/logger';
import { failedResult, type MemberApiResult } from '@/utils/member-api';
import { ACCOUNT_CHANGED } from './codes';
import { withSubmitLock, type LockCause } from './lock';
import { memberTag, type MemberTag } from './member';
import { localError, submitError, type PurchaseSubmitResult } from './submit-result';

/** What a build without payments answers in the service's place. */
export function paymentOffResult(): MemberApiResult {
  logApp('info', '[PAYCFG] app_off', { outcome: 'off', trigger: 'order' });
  return failedResult(PAYMENT_DISABLED);
}

async function acctChangedWhileWaiting(tag: MemberTag): Promise<PurchaseSubmitResult | null> {
  if ((await memberTag()) === tag) return null;
  logApp('warn', '[PURCHASE] submit.acct_changed', { outcome: 'acct_changed' });
  return localError(ACCOUNT_CHANGED, { uncertain: false });
}

/** Runs a submission under the lock of the member who asked for it, if he is still there when its turn comes. */
export async function submitInTurn(
  cause: LockCause,
  submit: (tag: MemberTag) => Promise<PurchaseSubmitResult>,
): Promise<PurchaseSubmitResult> {
  if (!APP_PAYMENT_ENABLED) return submitError(paymentOffResult(), { uncertain: false });
  const tag = await memberTag();
  return withSubmitLock(tag, cause, async () => (await acctChangedWhileWaiting(tag)) ?? submit(tag));
}
