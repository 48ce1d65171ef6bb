/*
 * Connects the code entry page to its flow, behind the route guard for the promoCode feature.
 * State comes down from the flow as props, and the page's callbacks lead back into it.
 */
import { CommerceRoute } from '@/components/commerce/widgets';
import { useGoBack } from '@/hooks/useGoBack';
import { useScreenFlow } from '@/hooks/useScreenFlow';
import { createRedeemInputFlow } from '@/utils/commerce/redeem-screens';

import { VeltraneRedeemInput } from './VeltraneRedeemInput';

export function RedeemInputScreen() {
  return (
    <CommerceRoute feature="promoCode" label="redeem-input">
      <RedeemInput />
    </CommerceRoute>
  );
}

/**
 * A component of its own, so that the flow starts only once CommerceRoute draws its children. The
 * flow's functions are passed on bare and must therefore work without `this`.
 */
function RedeemInput() {
  const [state, flow] = useScreenFlow(createRedeemInputFlow);
  const goBack = useGoBack('/(app)/dashboard');
  return (
    <VeltraneRedeemInput
      {...state}
      onBack={goBack}
      onChangeCode={flow.changeCode}
      onGoHome={goBack}
      onSubmit={flow.submit}
      onViewRecords={flow.viewRecords}
    />
  );
}
