import { useEffect, useState } from 'react';
import { isReduceMotionEnabled, onReduceMotionChange } from '@/platform/reduced-motion';

/** Whether the member asked the system for less motion. False until the system has answered. */
export function useReducedMotion(): boolean {
  const [reduced, setReduced] = useState(false);
  useEffect(() => {
    // A system that does not answer has no such wish.
    isReduceMotionEnabled().then(setReduced, () => undefined);
    return onReduceMotionChange(setReduced);
  }, []);
  return reduced;
}
