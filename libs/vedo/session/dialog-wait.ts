import { onAppStateChange } from '@/platform/app-state';
import { systemClock } from '@/utils/common/clock';
import { LATE, unlessAborted } from '@/utils/common/deadline';
import { createTimerSlot } from '@/utils/common/timers';

/** The system answers before the app is in front again; this is for a slow phone. */
const AFTER_DIALOG_MS = 5_000;
/** For a dialog that never shows. */
const WITHOUT_DIALOG_MS = 60_000;

/**
 * The answer to a dialog of the system, or LATE when it was lost. The dialog takes the app out of the
 * front, and a member may read it for as long as he likes.
 */
export async function dialogAnswer<Answer>(asking: Promise<Answer>): Promise<Answer | typeof LATE> {
  const lost = new AbortController();
  const patience = createTimerSlot(systemClock);
  const wait = (ms: number) => patience.set(ms, () => lost.abort());
  const stopListening = onAppStateChange((state) => (state === 'active' ? wait(AFTER_DIALOG_MS) : patience.clear()));
  wait(WITHOUT_DIALOG_MS);
  try {
    return (await unlessAborted(asking, lost.signal)) ?? LATE;
  } finally {
    stopListening();
    patience.clear();
  }
}
