/*
 * Connects the history flow to its page, turning each entry into a card that can open its order
 * through the flow.
 */
import { CommerceRoute } from '@/components/commerce/widgets';
import { useGoBack } from '@/hooks/useGoBack';
import { useScreenFlow } from '@/hooks/useScreenFlow';
import { createHistoryFlow, historyCard } from '@/utils/commerce/history';

import { VeltraneHistoryPage } from './VeltraneHistoryPage';

export function KeloHistoryScreen() {
  return (
    <CommerceRoute label="kelo-history">
      <History />
    </CommerceRoute>
  );
}

function History() {
  // A null nextCursor means there is nothing further to load, and the page then hides its
  // load-more button.
  const [{ state, entries, nextCursor, loadingMore }, flow] = useScreenFlow(createHistoryFlow);
  return (
    <VeltraneHistoryPage
      cards={entries.map((entry) => historyCard(entry, flow.openOrders))}
      hasMore={nextCursor !== null}
      loadingMore={loadingMore}
      onBack={useGoBack('/(app)/dashboard')}
      onLoadMore={flow.loadMoreHistory}
      onRetry={flow.loadHistory}
      state={state}
    />
  );
}
