import { useEffect } from 'react';
import { onHardwareBack } from '@/platform/hardware-back';
import { useSteadyHandler } from './useSteadyHandler';

/** Takes over the system's back button for as long as the component is mounted. */
export function useHardwareBack(onBack: () => void): void {
  const goBack = useSteadyHandler(onBack);
  useEffect(
    () =>
      onHardwareBack(() => {
        goBack();
        return true;
      }),
    [goBack],
  );
}
