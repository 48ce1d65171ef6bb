import { logApp } from '@/utils/logger';
import { vedo } from '@/utils/tunnel/engine';
import type { UnlockedOpen } from './lock';

/** Takes down the tunnel of an open that a stop has overtaken, unless it is a newer open's by now. Never rejects. */
export async function reapUnlockedOpen(open: UnlockedOpen, callerTag: string): Promise<void> {
  if (open.overtakenBy() === 'open') return;
  try {
    await vedo().close(callerTag);
  } catch (error) {
    logApp('error', `[TunnelOp] ${callerTag}: the stopped tunnel could not be closed`, error);
  }
}
