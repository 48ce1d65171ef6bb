/*
 * Connects the checkout flow to its page: the route gives the product id, the flow gives state and
 * actions, and checkoutView turns the state into what the page draws.
 */
import { CommerceRoute } from '@/components/commerce/widgets';
import { useGoBack } from '@/hooks/useGoBack';
import { useRouteText } from '@/hooks/useRouteText';
import { useScreenFlow } from '@/hooks/useScreenFlow';
import { checkoutView, createCheckoutFlow } from '@/utils/commerce/checkout';

import VeltraneCheckoutPage from './VeltraneCheckoutPage';

export function KeloCheckoutScreen() {
  // The id is also the key of Checkout, so another product in the same route remounts it with a
  // fresh flow and no state is carried over.
  const productId = useRouteText('productId');
  return (
    <CommerceRoute label="kelo-checkout">
      <Checkout key={productId} productId={productId} />
    </CommerceRoute>
  );
}

function Checkout({ productId }: { productId: string | null }) {
  // The page offers to resume only if it gets a callback, so that one is withheld unless the
  // message carries a resume value.
  const [state, flow] = useScreenFlow((ground) => createCheckoutFlow(ground, productId));
  return (
    <VeltraneCheckoutPage
      {...checkoutView(state)}
      onBack={useGoBack('/(app)/dashboard')}
      onConfirmClose={flow.closeConfirm}
      onConfirmPay={flow.confirmPay}
      onOpenOrders={flow.openOrders}
      onResumeOriginal={state.message?.resume === undefined ? undefined : flow.resumeOriginal}
      onRetry={flow.loadCheckout}
      onSelectMethod={flow.selectMethod}
      onSubmit={flow.submit}
    />
  );
}
