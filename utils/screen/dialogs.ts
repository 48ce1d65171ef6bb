import type { Stop } from '@/utils/common/timers';

let open = 0;

/** Counts a dialog that lies over the screen, until the returned function is called. */
export function noteOpenDialog(): Stop {
  open += 1;
  return () => void (open -= 1);
}

export const isDialogOpen = (): boolean => open > 0;
