import type { Clock } from '@/utils/common/clock';

const TAPS_WANTED = 5;
const LONGEST_PAUSE_MS = 1_500;

/** Gives the handler of a tap; every fifth tap of a quick run calls `onFifth`. */
export function countLogoTaps(clock: Pick<Clock, 'now'>, onFifth: () => void): () => void {
  let count = 0;
  let lastTapAt = 0;
  return () => {
    const now = clock.now();
    count = now - lastTapAt > LONGEST_PAUSE_MS ? 1 : count + 1;
    lastTapAt = now;
    if (count < TAPS_WANTED) return;
    count = 0;
    onFifth();
  };
}
