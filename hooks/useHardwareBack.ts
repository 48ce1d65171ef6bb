import { NavigationContext } from 'expo-router/react-navigation';
import { use, useEffect } from 'react';
import { onHardwareBack } from '@/platform/hardware-back';
import { useSteadyHandler } from './useSteadyHandler';

/**
 * The system's back button does this for as long as the component is mounted and no other route lies over its own.
 * Of several components the one that was mounted last has the button.
 */
export function useHardwareBack(onBack: () => void): void {
  const route = use(NavigationContext);
  const press = useSteadyHandler(() => {
    const isInFront = route?.isFocused() !== false;
    if (isInFront) onBack();
    return isInFront;
  });
  // Listening anew would put a page before the overlay that covers it.
  useEffect(() => onHardwareBack(press), [press]);
}
