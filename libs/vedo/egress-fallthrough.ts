import { logApp } from '@/utils/logger';
import { setGoogleEgressRouteSuppressed } from './profile';

type Handler = () => Promise<boolean>;

/**
 * When the legs with an egress of their own are dead, has the tunnel rebuilt without them.
 * Profile builds leave them out while the shared flag is set.
 */
export function createEgressFallthrough() {
  let handler: Handler | null = null;
  let run = 0;

  return {
    async fallThrough(): Promise<void> {
      if (!handler) return;
      const own = ++run;
      setGoogleEgressRouteSuppressed(true);
      let isApplied = false;
      try {
        isApplied = (await handler()) === true;
      } catch {
        // Whoever rebuilds logs why; here it only counts as not done.
      }
      logApp('info', '[VEdo] google egress fall-through', { outcome: isApplied ? 'applied' : 'failed' });
      if (!isApplied && own === run) setGoogleEgressRouteSuppressed(false);
    },

    setMemberGeFallthroughHandler(next: Handler | null): void {
      handler = next;
    },

    /** A new build starts over; a rebuild still under way no longer touches the flag. */
    resetGoogleEgressFailoverState(): void {
      run += 1;
      setGoogleEgressRouteSuppressed(false);
    },
  };
}
