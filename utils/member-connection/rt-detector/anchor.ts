import type { Clock } from '@/utils/common/clock';

/** A new engine's first denials may still be those of the ticket before. */
export const MEMBER_RT_GRACE_S = 30;
/** The grace that the owner is told of while the engine has not written a line yet. */
export const MEMBER_RT_GRACE_PENDING_CAP_MS = 60_000;

/**
 * Ties the engine's uptime to the clock, at the first line after each start, rebuild or reload.
 * Lines are judged by their uptime, since a sleeping phone gets them late and all at once.
 */
export function createAnchor(clock: Clock) {
  let anchor: number | null = null;
  let anchorAt = 0;
  let awaitingAnchor = false;
  let rebuiltAt = 0;
  let lastUptime: number | null = null;

  const isAwaited = (): boolean => awaitingAnchor || anchor === null;

  return {
    isAwaited,
    uptime: (): number | null => anchor,

    /** Takes the uptime of every line; true when it shows that the engine has restarted. */
    follow(uptime: number, isReload: boolean): boolean {
      const hasRestarted = lastUptime !== null && uptime < lastUptime;
      lastUptime = uptime;
      if (hasRestarted || awaitingAnchor || isReload) {
        anchor = uptime;
        anchorAt = clock.now();
        awaitingAnchor = false;
      }
      return hasRestarted;
    },

    awaitNew(): void {
      awaitingAnchor = true;
      rebuiltAt = clock.now();
    },

    forget(): void {
      anchor = null;
    },

    /** A new tunnel's uptime is not to be compared with that of the one before. */
    forgetLastUptime(): void {
      lastUptime = null;
    },

    isInGrace: (uptime: number): boolean => anchor === null || uptime - anchor < MEMBER_RT_GRACE_S,

    /** How much later the line has come than its uptime implies, in ms. */
    lagOf: (uptime: number): number =>
      anchor === null ? 0 : Math.round(Math.max(0, clock.now() - anchorAt - (uptime - anchor) * 1000)),

    graceLeftMs(): number {
      const end = isAwaited() ? rebuiltAt + MEMBER_RT_GRACE_PENDING_CAP_MS : anchorAt + MEMBER_RT_GRACE_S * 1000;
      return Math.max(0, end - clock.now());
    },
  };
}

export type Anchor = ReturnType<typeof createAnchor>;
