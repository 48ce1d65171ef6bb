import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { runTunnelOp, TUNNEL_CLOSE_WAIT_MS } from '@/utils/tunnel/tunnel-op';

/**
 * The native part cannot be told to drop an open, and may finish one that the app has given up.
 * No screen would show that tunnel, so it is closed, unless a newer open has taken it over.
 */
export function createStrayTunnelGuard(close: (callerTag: string) => Promise<unknown>) {
  /** The newest open, until it fails or its tunnel is closed. */
  let wanted: Promise<unknown> | null = null;
  let cameUpUnwanted = false;

  const isStray = () => cameUpUnwanted && wanted === null;

  function sweep(): void {
    if (!isStray()) return;
    // Whoever holds the lock may be about to open, or to close the tunnel himself.
    runTunnelOp('close_nonterminal', async () => isStray() && close('open_finished_late'), {
      waitMs: TUNNEL_CLOSE_WAIT_MS,
    }).catch((error: unknown) => logApp('error', '[VEdo] late tunnel not closed', { error: errorMessage(error) }));
  }

  return {
    watch(opening: Promise<unknown>): void {
      wanted = opening;
      const cameUp = () => {
        cameUpUnwanted = wanted !== opening;
        sweep();
      };
      // A failed open is told to its caller.
      opening.then(cameUp, () => undefined);
    },

    giveUp(opening: Promise<unknown>): void {
      if (wanted === opening) wanted = null;
      sweep();
    },

    /** For a close that begins. Call what it returns once that has worked: it ends no open that began since. */
    beginClose(): () => void {
      const closing = wanted;
      return () => {
        if (wanted === closing) wanted = null;
        cameUpUnwanted = false;
      };
    },
  };
}

export type StrayTunnelGuard = ReturnType<typeof createStrayTunnelGuard>;
