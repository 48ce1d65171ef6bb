import type { Clock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';
import { getNetInfoModule } from '@/utils/network-state';

const DEBOUNCE_MS = 1_500;

/**
 * Tells when the device has moved from one kind of network straight to another, until the
 * returned function is called. Coming back from having no network is no such move.
 */
export function watchNetworkChange(onChange: () => void, clock: Clock): () => void {
  let lastType: string | null = null;
  const debounce = createTimerSlot(clock);

  const unsubscribe = getNetInfoModule()?.addEventListener(({ type, isConnected }) => {
    const before = lastType;
    lastType = isConnected === false ? null : type;
    if (before === null || lastType === null || before === lastType) return;
    debounce.set(DEBOUNCE_MS, onChange);
  });

  return () => {
    debounce.clear();
    unsubscribe?.();
  };
}
