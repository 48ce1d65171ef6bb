import { logApp } from '@/utils/logger';
import { vedo } from '@/utils/tunnel/engine';
import type { ReconnectState } from './types';

const LEAST_GAP_MS = 30_000;

/** Makes the engine choose its leg again: after a reset of its network stack it tests them all. */
export function createUrltestReevaluation() {
  let pendingReason: string | null = null;
  let lastAt = -Infinity;

  function reevaluate(reason: string): void {
    if (Date.now() - lastAt < LEAST_GAP_MS) return;
    lastAt = Date.now();
    logApp('info', '[ReconnectManager] urltest re-evaluation', { reason });
    void vedo().resetNetworkStack();
  }

  return {
    /** A tunnel that is being rebuilt, or is given up, needs none. */
    request(reason: string, state: ReconnectState): void {
      if (state === 'connected') reevaluate(reason);
      if (state === 'detecting' || state === 'suspended') pendingReason = reason;
    },

    drain(): void {
      if (pendingReason !== null) reevaluate(pendingReason);
      pendingReason = null;
    },

    forget(): void {
      pendingReason = null;
    },

    isPending: (): boolean => pendingReason !== null,
  };
}
