/*
 * Runs the entry of a promo code: it cleans the typed text, sends one redeem at a time and turns
 * the reply into words for the screen. The store holds all the state, and its submitting flag is
 * what keeps a second tap out. A success empties the field, while a failure leaves the code there
 * for another try.
 */
import { logApp } from '@/utils/logger';
import { clearKeloBalanceCache } from '@/utils/plans/balance-cache';
import {
  formatRedeemedAt,
  formatTrafficMb,
  formatValidDuration,
  redeemPromoCode,
  type RedeemResult,
} from '@/utils/plans/redeem';
import { createStore, type ScreenFlow, type ScreenGround } from '@/utils/screen';

export type RedeemResultView =
  | { ok: true; grantedGb: string; validHours: string; expiresAt: string }
  /** Null while nobody knows whether the code was redeemed. */
  | { ok: false | null; reason: string };

interface RedeemInputState {
  code: string;
  submitting: boolean;
  /** Of the last attempt; none while the next one runs. */
  result: RedeemResultView | null;
}

interface RedeemInputFlow extends ScreenFlow<RedeemInputState> {
  changeCode(text: string): void;
  submit(): Promise<void>;
  viewRecords(): void;
}

/**
 * UNCONFIRMED becomes ok: null rather than false, so that the screen does not call a redeem failed
 * that may have gone through.
 */
function resultView(result: RedeemResult, now: number): RedeemResultView {
  if (!result.ok) return { ok: result.code === 'UNCONFIRMED' ? null : false, reason: result.message };
  const { grantedMb, expiresAt } = result.data;
  return {
    ok: true,
    grantedGb: formatTrafficMb(grantedMb),
    validHours: formatValidDuration(expiresAt, now),
    expiresAt: formatRedeemedAt(expiresAt) || '—',
  };
}

export function createRedeemInputFlow({ clock, router }: ScreenGround): RedeemInputFlow {
  const store = createStore<RedeemInputState>({ code: '', submitting: false, result: null });

  async function submit(): Promise<void> {
    const { code, submitting } = store.get();
    if (code === '' || submitting) return;
    // Set before the first await, so a second tap in the same moment already sees it and returns.
    store.set({ submitting: true, result: null });
    const result = await redeemPromoCode(code);
    store.set({ submitting: false, result: resultView(result, clock.now()), ...(result.ok && { code: '' }) });
    // An unconfirmed redeem may have changed the balance as well, so the cached one is dropped in
    // both cases.
    if (result.ok || result.code === 'UNCONFIRMED') void clearKeloBalanceCache();
    if (!result.ok) return logApp('info', 'veltrane redeem failed', { code: result.code, message: result.message });
    logApp('info', 'veltrane redeem success', { grantedMb: result.data.grantedMb, balanceMb: result.data.balanceMb });
  }

  return {
    store,
    // A redeem goes on to its end when the member leaves: the balance has changed all the same.
    start: () => () => {},
    changeCode: (text) => store.set({ code: text.replace(/\s/g, '').toUpperCase() }),
    submit,
    viewRecords: () => router.replace('/(app)/redeem-records'),
  };
}
