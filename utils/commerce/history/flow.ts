/*
 * Holds the state of the history screen and loads it page by page. loadHistory replaces the list
 * with the first page, and loadMoreHistory adds the page at nextCursor to its end. Both drop their
 * reply unless the screen is mounted, so start must run before either can fill the store.
 */
import { logApp } from '@/utils/logger';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';
import { createStore, type ScreenFlow, type ScreenGround } from '@/utils/screen';
import { fetchHistory, readHistoryPage, type SubscriptionHistoryEntry } from './entries';

export interface HistoryState {
  state: 'loading' | 'ready' | 'error';
  entries: readonly SubscriptionHistoryEntry[];
  nextCursor: string | null;
  loadingMore: boolean;
}

interface HistoryFlow extends ScreenFlow<HistoryState> {
  loadHistory(): Promise<void>;
  loadMoreHistory(): Promise<void>;
  openOrders(): void;
}

export function createHistoryFlow({ router }: ScreenGround): HistoryFlow {
  const store = createStore<HistoryState>({ state: 'loading', entries: [], nextCursor: null, loadingMore: false });
  let isMounted = false;

  async function loadHistory(): Promise<void> {
    store.set({ state: 'loading' });
    const reply = await fetchHistory();
    if (!isMounted) return;
    const page = readHistoryPage(reply);
    // A failure changes only the state word, so entries and cursor from an earlier load remain.
    store.set(page ? { state: 'ready', entries: page.items, nextCursor: page.nextCursor } : { state: 'error' });
    logApp(page ? 'info' : 'warn', '[PURCHASE] history.view', {
      count: page?.items.length ?? 0,
      outcome: page ? (page.dataStatus ?? 'ok') : (purchaseErrorCode(reply) ?? 'BAD_SHAPE'),
    });
  }

  async function loadMoreHistory(): Promise<void> {
    const { nextCursor, loadingMore } = store.get();
    // A null cursor means that there is no further page. The flag is set before the first wait, so
    // two calls in a row send one request.
    if (nextCursor === null || loadingMore) return;
    store.set({ loadingMore: true });
    const page = readHistoryPage(await fetchHistory(nextCursor));
    if (!isMounted) return;
    // The button stays for another try.
    if (!page) return store.set({ loadingMore: false });
    // A grant since the last page moves every entry one place down.
    const { entries } = store.get();
    // With 20 entries listed, a new grant pushes the 20th to place 21, where the next page may
    // bring it again. Its id is already in the set, so it is skipped.
    const listed = new Set(entries.map(({ grantId }) => grantId));
    const added = page.items.filter(({ grantId }) => !listed.has(grantId));
    store.set({ loadingMore: false, entries: [...entries, ...added], nextCursor: page.nextCursor });
  }

  return {
    store,
    loadHistory,
    loadMoreHistory,
    openOrders: () => router.dismissTo('/(app)/kelo-orders'),

    start() {
      isMounted = true;
      void loadHistory();
      return () => void (isMounted = false);
    },
  };
}
