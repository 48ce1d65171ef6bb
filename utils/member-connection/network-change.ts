import { systemClock, type Clock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';
import { getNetInfoModule, NO_NETWORK } from '@/utils/network-state';
import { openTimerWindow } from '@/utils/tunnel/timer-window';

const DEBOUNCE_MS = 1_500;
/** The phone may sleep again by then, whatever has become of the wait. */
const TIMER_WINDOW_MS = 5_000;

/** Tells when the phone has moved from one kind of network straight to another. */
function createNetworkTrigger(clock: Clock = systemClock) {
  const debounce = createTimerSlot(clock);
  let unsubscribe: (() => void) | null = null;
  let endWait = (): void => undefined;

  /** Most changes come while the phone is in a pocket, where timers stand still. A further change begins the wait anew. */
  function waitOut(onSettled: () => void): void {
    endWait();
    const timerWindow = openTimerWindow('network_change', TIMER_WINDOW_MS);
    endWait = () => {
      debounce.clear();
      timerWindow.close();
    };
    debounce.set(DEBOUNCE_MS, () => {
      onSettled();
      timerWindow.close();
    });
  }

  /** Answers whether a change was still being waited out. */
  function disarmMemberReconnect(): boolean {
    const isWaiting = debounce.isSet();
    endWait();
    unsubscribe?.();
    unsubscribe = null;
    return isWaiting;
  }

  return {
    disarmMemberReconnect,

    /** Coming back from having no network is no such move. */
    armMemberReconnect(onChange: () => void): void {
      disarmMemberReconnect();
      let lastType: string | null = null;
      unsubscribe =
        getNetInfoModule()?.addEventListener(({ type }) => {
          const before = lastType;
          lastType = NO_NETWORK.includes(type) ? null : type;
          if (before === null || lastType === null || before === lastType) return;
          waitOut(onChange);
        }) ?? null;
    },
  };
}

export const { armMemberReconnect, disarmMemberReconnect } = createNetworkTrigger();
