/*
 * Reads the member's usage and subscription together, keeps the last good figures in a store, and
 * leads to the checkout for a quota reset. Call start before focus, because a read drops its
 * replies while isMounted is false. Each focus and each retry begins a read, which looks up the
 * reset price in the catalog only when its own replies make a reset possible.
 */
import { fetchProducts, readProducts } from '@/utils/commerce/catalog';
import { formatPrice } from '@/utils/commerce/price';
import { isQuotaReset } from '@/utils/commerce/purchase';
import { asRecord, type JsonRecord } from '@/utils/common/check';
import type { Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { fetchUsage, quotaView } from '@/utils/plans/quota';
import { fetchMySubscription, readSubscription, type MemberSubscription } from '@/utils/plans/subscription';
import { createStore, oneWayOut, type ScreenFlow, type ScreenGround } from '@/utils/screen';

export interface UsageState {
  state: 'loading' | 'ready' | 'error';
  /** These two are of the last read that brought them. */
  usage: JsonRecord | null;
  subscription: MemberSubscription | null;
  resetPrice: string | null;
}

interface UsageFlow extends ScreenFlow<UsageState> {
  focus(): Stop;
  retry(): void;
  openReset(): void;
}

async function fetchResetPrice(): Promise<string | null> {
  // Packs that are not AVAILABLE are passed over, so null stands for no pack on sale as well as
  // for no price text.
  const pack = readProducts(await fetchProducts()).find((one) => isQuotaReset(one) && one.salability === 'AVAILABLE');
  return (pack && formatPrice(pack.displayPrice)) || null;
}

export function createUsageFlow({ router }: ScreenGround): UsageFlow {
  const store = createStore<UsageState>({ state: 'loading', usage: null, subscription: null, resetPrice: null });
  const wayOut = oneWayOut(router);
  let isMounted = false;

  async function read(): Promise<void> {
    const [reply, subscriptionReply] = await Promise.all([fetchUsage(), fetchMySubscription()]);
    if (!isMounted) return;
    const usage = reply.ok ? asRecord(reply.data) : null;
    const subscription = readSubscription(subscriptionReply);
    // A failed read is an error only when nothing was read before. After one good read, a failure
    // keeps the state ready and logs keptPrevious as true.
    const hasFigures = usage !== null || store.get().usage !== null;
    // A null spreads to nothing, so a missing reply leaves the stored value in place.
    store.set({ state: hasFigures ? 'ready' : 'error', ...(usage && { usage }), ...(subscription && { subscription }) });
    if (quotaView(usage, subscription).resetEligible) {
      const resetPrice = await fetchResetPrice();
      if (isMounted) store.set({ resetPrice });
    }
    logApp(reply.ok ? 'info' : 'warn', '[QUOTA] usage.page', {
      outcome: reply.ok ? 'ok' : reply.errorCode,
      keptPrevious: !usage && hasFigures,
    });
  }

  return {
    store,

    start() {
      isMounted = true;
      return () => void (isMounted = false);
    },

    focus() {
      void read();
      return wayOut.focus();
    },

    retry() {
      // Only the state changes; the earlier figures stay and let a failed retry return to ready.
      store.set({ state: 'loading' });
      void read();
    },

    openReset() {
      const { usage, subscription } = store.get();
      const { resetCount, exhausted } = quotaView(usage, subscription);
      logApp('info', '[QUOTA] usage.reset_entry', { resetCount, exhausted });
      wayOut.push({ pathname: '/(app)/kelo-checkout', params: { productId: 'TRAFFIC_RESET' } });
    },
  };
}
