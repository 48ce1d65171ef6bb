import { systemClock, type Clock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';
import { getNetInfoModule } from '@/utils/network-state';

const DEBOUNCE_MS = 1_500;

/** Tells when the phone has moved from one kind of network straight to another. */
function createNetworkTrigger(clock: Clock = systemClock) {
  const debounce = createTimerSlot(clock);
  let unsubscribe: (() => void) | null = null;

  function disarmMemberReconnect(): void {
    debounce.clear();
    unsubscribe?.();
    unsubscribe = null;
  }

  return {
    disarmMemberReconnect,

    /** Coming back from having no network is no such move. */
    armMemberReconnect(onChange: () => void): void {
      disarmMemberReconnect();
      let lastType: string | null = null;
      unsubscribe =
        getNetInfoModule()?.addEventListener(({ type, isConnected }) => {
          const before = lastType;
          lastType = isConnected === false ? null : type;
          if (before === null || lastType === null || before === lastType) return;
          debounce.set(DEBOUNCE_MS, onChange);
        }) ?? null;
    },
  };
}

export const { armMemberReconnect, disarmMemberReconnect } = createNetworkTrigger();
