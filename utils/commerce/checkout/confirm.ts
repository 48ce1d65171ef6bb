/*
 * Puts a confirmation dialog between the tap and the order. `open` claims the screen, fetches a
 * preview and stores it, or stores a message when the preview is refused or has a gap. `pay` sends
 * the stored preview unless its time has run out, and `close` drops it. The preview in the store
 * is what the dialog stands on, while its deadline is kept here, so the two are set together.
 */
import type { SubscriptionProduct } from '@/utils/commerce/catalog';
import { hasAmount } from '@/utils/commerce/price';
import { previewPurchase, readPreview, type CheckoutPreview } from '@/utils/commerce/purchase';
import { logApp } from '@/utils/logger';
import { beginPurchase, type CheckoutContext } from './context';
import { RESET_AMOUNT_UNKNOWN_TEXT } from './error-text';
import { takePreviewRefusal } from './refusal';
import { problem, type CheckoutMessage } from './state';
import { submitPurchase } from './submit';
import { formatDateTime, isResetPurchase, resetSnapshotAmount } from './view';

/** A purchase is confirmed only on a dialog that names its price; a reset also by how much it restores, and until when. */
function gapIn(preview: CheckoutPreview, isReset: boolean): { outcome: string; text: string } | null {
  if (!hasAmount(preview.amount)) return { outcome: 'amount_missing', text: '付款金额暂时无法确认，暂不可售，请稍后再试。' };
  if (!isReset) return null;
  if (!formatDateTime(preview.quotaValidUntil)) {
    return { outcome: 'until_missing', text: '本期流量可用时间暂时无法确认，请稍后再试。' };
  }
  return resetSnapshotAmount(preview) ? null : { outcome: 'snapshot_unsupported', text: RESET_AMOUNT_UNKNOWN_TEXT };
}

/** Both times are the service's, so a phone whose clock is wrong gets the same span. */
function validityMs({ expiresAt, serverTime }: CheckoutPreview): number | null {
  // A missing or unreadable time makes the difference NaN, which becomes null: no limit. From
  // 00:00 to 00:10 it is 600 000 ms.
  const span = Date.parse(expiresAt ?? '') - Date.parse(serverTime ?? '');
  return Number.isFinite(span) ? span : null;
}

/** The dialog in which a member confirms the terms that the service holds for him. */
export function createConfirmation(context: CheckoutContext) {
  const { store, clock } = context;
  let deadline: number | null = null;

  // Returns the message that explains why no dialog opens, or null once the preview is stored.
  function present(preview: CheckoutPreview, item: SubscriptionProduct): CheckoutMessage | null {
    const product = item.productId;
    const isReset = isResetPurchase(preview, item);
    const gap = gapIn(preview, isReset);
    if (gap) {
      logApp('warn', '[PURCHASE] checkout.confirm.blocked', { product, outcome: gap.outcome });
      return problem(gap.text);
    }
    const validity = validityMs(preview);
    // Moves the span onto the phone's own clock, so `pay` needs no time from the service. Null
    // also clears the deadline of an earlier preview.
    deadline = validity === null ? null : clock.now() + validity;
    store.set({ preview });
    const remainSec = validity === null ? null : Math.round(validity / 1000);
    logApp('info', '[PURCHASE] checkout.confirm.open', { product, state: isReset ? 'reset' : 'extend', remainSec });
    return null;
  }

  return {
    async open(): Promise<void> {
      const purchase = beginPurchase(context);
      if (!purchase) return;
      const reply = await previewPurchase(purchase.draft);
      // The member left during the request, so no dialog is prepared; only the claim is released.
      if (!context.isMounted()) return store.set({ submitting: false });
      const preview = readPreview(reply);
      const message = preview ? present(preview, purchase.item) : takePreviewRefusal(context, reply);
      // Ends the claim that `beginPurchase` made. Until then `pay` and `close` do nothing.
      store.set({ submitting: false, message });
    },

    async pay(): Promise<void> {
      const { preview, item, submitting } = store.get();
      if (!preview || !item || submitting) return;
      const leftMs = deadline === null ? null : deadline - clock.now();
      // The last moment counts as expired: 0 ms left is too late.
      const isExpired = leftMs !== null && leftMs <= 0;
      logApp(isExpired ? 'warn' : 'info', '[PURCHASE] checkout.confirm.submit', {
        product: item.productId,
        outcome: isExpired ? 'expired' : 'send',
        remainSec: leftMs === null ? null : Math.max(0, Math.trunc(leftMs / 1000)),
      });
      // Dropping the preview makes the member start again with fresh terms instead of repeating
      // the expired ones.
      if (isExpired) store.set({ preview: null, message: problem('确认已逾时，请重新确认购买。') });
      else await submitPurchase(context, preview);
    },

    close(trigger: 'x' | 'back'): void {
      const { item, submitting } = store.get();
      // While the order is being sent the dialog has to stay, or it would look cancelled although
      // it may be made.
      if (submitting) return;
      store.set({ preview: null });
      logApp('info', '[PURCHASE] checkout.confirm.close', { product: item?.productId ?? null, trigger });
    },
  };
}
