import { logApp } from '@/utils/logger';
import { setGoogleEgressRouteSuppressed } from './profile';

type Handler = () => Promise<boolean>;

/**
 * When the legs with an egress of their own are dead, has the tunnel rebuilt without them.
 * Profile builds leave them out while the shared flag is set. A handler comes before the session's own rebuild.
 */
export function createEgressFallthrough(ownRebuild?: () => Handler | undefined) {
  let handler: Handler | null = null;
  /** The rebuild under way. */
  let current: symbol | null = null;

  return {
    async fallThrough(): Promise<void> {
      const rebuild = handler ?? ownRebuild?.();
      if (!rebuild || current) return;
      const own = (current = Symbol());
      setGoogleEgressRouteSuppressed(true);
      let isApplied = false;
      try {
        isApplied = (await rebuild()) === true;
      } catch {
        // Whoever rebuilds logs why; here it only counts as not done.
      }
      logApp('info', '[VEdo] google egress fall-through', { outcome: isApplied ? 'applied' : 'failed' });
      if (current !== own) return;
      current = null;
      if (!isApplied) setGoogleEgressRouteSuppressed(false);
    },

    setMemberGeFallthroughHandler(next: Handler | null): void {
      handler = next;
    },

    /** A new build starts over; a rebuild still under way no longer touches the flag. */
    resetGoogleEgressFailoverState(): void {
      current = null;
      setGoogleEgressRouteSuppressed(false);
    },
  };
}
