/*
 * Feeds the usage page from its flow: usageView shapes the state, and the reset and retry presses
 * return to the flow.
 */
import { CommerceRoute } from '@/components/commerce/widgets';
import { useGoBack } from '@/hooks/useGoBack';
import { useScreenFlow } from '@/hooks/useScreenFlow';
import { createUsageFlow, usageView } from '@/utils/commerce/usage';

import { VeltraneUsagePage } from './VeltraneUsagePage';

export function KeloUsageScreen() {
  return (
    <CommerceRoute label="kelo-usage">
      <Usage />
    </CommerceRoute>
  );
}

/**
 * Mounted inside the route wrapper, so the flow's hook waits for its consent.
 */
function Usage() {
  const [state, flow] = useScreenFlow(createUsageFlow);
  const goBack = useGoBack('/(app)/dashboard');
  return <VeltraneUsagePage {...usageView(state)} onBack={goBack} onReset={flow.openReset} onRetry={flow.retry} />;
}
