/*
 * Joins the shop flow to the store page: state runs through shopView into props, and the page's
 * callbacks run back into the flow.
 */
import { CommerceRoute } from '@/components/commerce/widgets';
import { useGoBack } from '@/hooks/useGoBack';
import { useScreenFlow } from '@/hooks/useScreenFlow';
import { createShopFlow, shopView } from '@/utils/commerce/shop';

import VeltraneStorePage from './VeltraneStorePage';

export function KeloStoreScreen() {
  return (
    <CommerceRoute label="kelo-store">
      <Store />
    </CommerceRoute>
  );
}

/**
 * A component of its own, so that the flow's hook runs only when CommerceRoute mounts its
 * children.
 */
function Store() {
  const [state, flow] = useScreenFlow(createShopFlow);
  return (
    <VeltraneStorePage
      {...shopView(state)}
      onBack={useGoBack('/(app)/dashboard')}
      onOpenOrders={flow.openOrders}
      onRetry={flow.load}
      onSelect={flow.select}
    />
  );
}
