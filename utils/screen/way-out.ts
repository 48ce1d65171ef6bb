import type { Stop } from '@/utils/common/timers';
import type { Destination, ScreenRouter } from './flow';

/** Opens one screen and no other until this one is in front again, so that two quick taps do not stack two. */
export function oneWayOut(router: ScreenRouter) {
  let isTaken = false;
  return {
    push(to: Destination): void {
      if (isTaken) return;
      isTaken = true;
      router.push(to);
    },
    /** Belongs in the flow's own `focus`. */
    focus(): Stop {
      isTaken = false;
      return () => void (isTaken = true);
    },
  };
}
