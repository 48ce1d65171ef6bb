import { logApp } from '@/utils/logger';
import { vedo } from '@/utils/tunnel/engine';
import type { TunnelClaim } from './lock';

/** Takes down a tunnel that a stop overtook while it opened, unless it is a newer open's by now. Never rejects. */
export async function reapStoppedTunnel(claim: TunnelClaim, callerTag: string): Promise<void> {
  if (claim.isSuperseded()) return;
  try {
    await vedo().close(callerTag);
  } catch (error) {
    logApp('error', `[TunnelOp] ${callerTag}: the stopped tunnel could not be closed`, error);
  }
}
