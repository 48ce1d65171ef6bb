/*
 * Connects the orders flow to its page and puts the notices together from two sources: the route
 * the member came by, and the state of the orders.
 */
import { CommerceRoute } from '@/components/commerce/widgets';
import { useGoBack } from '@/hooks/useGoBack';
import { useRouteText } from '@/hooks/useRouteText';
import { useScreenFlow } from '@/hooks/useScreenFlow';
import { openOrderLimitTextFromParams } from '@/utils/commerce/order-view';
import { createOrdersFlow, orderCards, orderNotices } from '@/utils/commerce/orders';
import { systemClock } from '@/utils/common/clock';

import { VeltraneOrdersPage } from './VeltraneOrdersPage';

export function KeloOrdersScreen() {
  return (
    <CommerceRoute label="kelo-orders">
      <Orders />
    </CommerceRoute>
  );
}

/** The checkout sends a member here when he has too many orders open. */
function useLimitNotice(): string[] {
  // Both values are read even when no notice is asked for, because hooks must run in the same
  // order on each render. With notice=limit&max=5 the result is one text; with max=5 alone it is
  // an empty list.
  const limit = { max: useRouteText('max'), nearest: useRouteText('nearest') };
  return useRouteText('notice') === 'limit' ? [openOrderLimitTextFromParams(limit)] : [];
}

function Orders() {
  // The manual query is handed over only while polling is paused, and its presence is what makes
  // the page show that notice.
  const [state, flow] = useScreenFlow(createOrdersFlow);
  return (
    <VeltraneOrdersPage
      cards={orderCards(state, flow)}
      hasMore={state.nextCursor !== null}
      loadingMore={state.loadingMore}
      notices={[...useLimitNotice(), ...orderNotices(state, systemClock.now())]}
      onBack={useGoBack('/(app)/dashboard')}
      onLoadMore={flow.loadMoreOrders}
      onManualRefresh={state.pollPaused ? flow.manualQuery : undefined}
      onOpenHistory={flow.openHistory}
      onOpenStore={flow.openStore}
      onRetry={flow.loadOrders}
      state={state.state}
    />
  );
}
