import { logApp } from '@/utils/logger';

type Handler = () => Promise<boolean>;

/**
 * When the legs with an egress of their own are dead, has the tunnel rebuilt without them.
 * Its profiles leave them out from then on. A handler comes before the session's own rebuild.
 */
export function createEgressFallthrough(ownRebuild?: () => Handler | undefined) {
  let handler: Handler | null = null;
  /** The rebuild under way. */
  let current: symbol | null = null;
  let isSuppressed = false;

  return {
    /** Whether the next profile is to be built without those legs. */
    isGoogleEgressRouteSuppressed: (): boolean => isSuppressed,

    async fallThrough(): Promise<void> {
      const rebuild = handler ?? ownRebuild?.();
      if (!rebuild || current) return;
      const own = (current = Symbol());
      isSuppressed = true;
      let isApplied = false;
      try {
        isApplied = (await rebuild()) === true;
      } catch {
        // Whoever rebuilds logs why; here it only counts as not done.
      }
      logApp('info', '[VEdo] google egress fall-through', { outcome: isApplied ? 'applied' : 'failed' });
      if (current !== own) return;
      current = null;
      isSuppressed = isApplied;
    },

    setMemberGeFallthroughHandler(next: Handler | null): void {
      handler = next;
    },

    /** A new build starts over; a rebuild still under way no longer touches the flag. */
    resetGoogleEgressFailoverState(): void {
      current = null;
      isSuppressed = false;
    },
  };
}
