/*
 * Connects the list of redeemed codes to its flow, behind the same feature guard as the code entry
 * page. The flow's state passes through redeemRecordsView on its way to the page, which therefore
 * gets only values ready for display.
 */
import KeloScreenBoundary from '@/components/branded/KeloScreenBoundary';
import { CommerceRoute } from '@/components/commerce/widgets';
import { useGoBack } from '@/hooks/useGoBack';
import { useScreenFlow } from '@/hooks/useScreenFlow';
import { createRedeemRecordsFlow, redeemRecordsView } from '@/utils/commerce/redeem-screens';

import { VeltraneRedeemRecords } from './VeltraneRedeemRecords';

export function RedeemRecordsScreen() {
  return (
    <CommerceRoute feature="promoCode" label="redeem-records">
      <RedeemRecords />
    </CommerceRoute>
  );
}

/**
 * The flow is held outside the boundary, so its state outlives a page that failed. A new
 * `state.result` resets the boundary; other changes of the state do not.
 */
function RedeemRecords() {
  const [state, flow] = useScreenFlow(createRedeemRecordsFlow);
  const goBack = useGoBack('/(app)/dashboard');
  // The loading goes on behind a page that failed to draw, and the next result gets another chance.
  return (
    <KeloScreenBoundary label="redeem-records" resetKeys={[state.result]}>
      <VeltraneRedeemRecords {...redeemRecordsView(state)} onBack={goBack} onInput={flow.openInput} onRetry={flow.retry} />
    </KeloScreenBoundary>
  );
}
