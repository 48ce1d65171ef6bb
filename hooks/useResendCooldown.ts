import { useCallback, useEffect, useState } from 'react';

import { onAppStateChange } from '@/platform/app-state';
import { markResendSent, resendRemainingMsFor } from '@/utils/account/form';

const TICK_MS = 1000;

interface ResendCooldown {
  canSend: boolean;
  remainingSec: number;
  /** Starts the wait anew. */
  markSent(): void;
}

/** How long a flow must wait for its next code, while the screen shows it. */
export function useResendCooldown(key: string, cooldownMs?: number): ResendCooldown {
  const read = useCallback(
    () => Math.ceil(resendRemainingMsFor(key, Date.now(), cooldownMs) / 1000),
    [key, cooldownMs],
  );
  const [remainingSec, setRemainingSec] = useState(read);
  const update = useCallback(() => setRemainingSec(read()), [read]);

  useEffect(() => {
    update();
    const ticker = setInterval(update, TICK_MS);
    // Timers stand still in the background.
    const stopListening = onAppStateChange((state) => {
      if (state === 'active') update();
    });
    return () => {
      clearInterval(ticker);
      stopListening();
    };
  }, [update]);

  const markSent = useCallback(() => {
    markResendSent(key);
    update();
  }, [key, update]);

  return { canSend: remainingSec === 0, remainingSec, markSent };
}
