/*
 * Sends a repair request of a given level to the native part and boils its answer, its silence or
 * its failure down to one of four outcome words.
 */
import { boxModule } from '@/platform/native-modules';
import { errorMessage } from '@/utils/common/check';
import { LATE, within } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';
import type { TunnelRepairLevel, TunnelRepairOutcome } from '@/utils/tunnel/engine';

const DEADLINE_MS = 8_000;

/** Asks the native part to mend the running tunnel in place. Never rejects. */
export async function requestTunnelRepair(level: TunnelRepairLevel): Promise<TunnelRepairOutcome> {
  const box = boxModule();
  if (!box?.requestTunnelRepair) return 'unavailable';
  try {
    const answer = await within(box.requestTunnelRepair(level), DEADLINE_MS, LATE);
    if (answer === LATE) return 'timed_out';
    // Nothing but a literal `true` counts: an answer of 'yes' comes in time and is still told as
    // 'failed'.
    return answer === true ? 'ok' : 'failed';
  } catch (error) {
    logApp('warn', '[VEdo] tunnel repair failed', { level, error: errorMessage(error) });
    return 'failed';
  }
}
