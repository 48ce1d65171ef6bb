/*
 * Binds the store flow to its page: storeView turns the state into props, and orders, retry and
 * selection go back to the flow.
 */
import { CommerceRoute } from '@/components/commerce/widgets';
import { useGoBack } from '@/hooks/useGoBack';
import { useScreenFlow } from '@/hooks/useScreenFlow';
import { createStoreFlow, storeView } from '@/utils/commerce/store';

import VeltraneStorePage from './VeltraneStorePage';

export function KeloStoreScreen() {
  return (
    <CommerceRoute label="kelo-store">
      <Store />
    </CommerceRoute>
  );
}

/**
 * Kept below CommerceRoute, so a redirected visitor does not start the flow.
 */
function Store() {
  const [state, flow] = useScreenFlow(createStoreFlow);
  return (
    <VeltraneStorePage
      {...storeView(state)}
      onBack={useGoBack('/(app)/dashboard')}
      onOpenOrders={flow.openOrders}
      onRetry={flow.load}
      onSelect={flow.select}
    />
  );
}
