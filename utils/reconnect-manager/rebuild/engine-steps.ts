import { errorMessage } from '@/utils/common/check';
import { within } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';
import { vedo } from '@/utils/tunnel/engine';
import type { Run } from '../run';

/** The system needs a moment to take the old tunnel's interface away. */
const PAUSE_AFTER_CLOSE_MS = 800;
const STOP_HARD_TIMEOUT_MS = 8_000;

/** The open that follows is tried whatever became of the close. */
async function close(callerTag: string): Promise<void> {
  try {
    await vedo().close(callerTag);
  } catch (error) {
    logApp('warn', '[ReconnectManager] close before reload failed', { callerTag, error: errorMessage(error) });
  }
}

export async function closeForQuickReconnect(run: Run): Promise<void> {
  await run.drive(close('quick_reconnect'));
  await run.sleep(PAUSE_AFTER_CLOSE_MS);
}

export async function stopCurrentTunnel(run: Run): Promise<void> {
  const outcome = await run.drive(within(close('stop_current_tunnel'), STOP_HARD_TIMEOUT_MS, 'hangs'));
  if (outcome === 'hangs') {
    logApp('warn', '[ReconnectManager] stopCurrentTunnel hard-timeout 8s — invoking vedo.forceKill');
    await run.drive(vedo().forceKill());
  }
  await run.sleep(PAUSE_AFTER_CLOSE_MS);
}

/** Loads the kept profile as it is now. */
export function reloadKeptProfile(run: Run): Promise<void> {
  const { supervision } = run;
  return run.loadAndOpen(supervision.kept.config, supervision.kept.nodeName, () => supervision.noteOpened(null));
}
