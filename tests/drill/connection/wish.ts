/** So long after its loss a connection is no longer wanted. */
const WISH_MS = 600_000;
/** What the app has begun just before may still be under way. */
const LATE_MS = 5_000;
/** A tap may wait for a close, or for an answer of the service, before its connect begins. */
const TAP_HOLDS_MS = 60_000;

/** Another app's VPN, or the member in the system's settings. */
export const SYSTEM = 'the system';

/** Whether a tunnel may come up, as anybody could tell who sees the member's taps, the system and the losses. */
export function followWish(offences: string[]) {
  let tappedAt = -Infinity;
  /** That tap has not led to a connect yet. */
  let isTapOpen = false;
  /** Who has put an end to the tunnel since the last tap. */
  let endedBy: string | null = 'nobody yet';
  /** The phone has told since that another app's VPN has it. */
  let hasRival = false;
  let lostAt: number | null = null;
  let whyLetGo = 'nothing was lost';

  const isLost = () => lostAt !== null && Date.now() - lostAt <= WISH_MS + LATE_MS;

  return {
    endedBy: () => endedBy,
    /** The app has given up a tunnel that is still wanted. */
    isLost: () => endedBy === null && isLost(),

    tap(): void {
      tappedAt = Date.now();
      isTapOpen = true;
      endedBy = null;
      hasRival = false;
    },
    end(by: string): void {
      endedBy = by;
      lostAt = null;
      whyLetGo = `ended by ${by}`;
    },
    giveWay: () => void (hasRival = true),
    lose: () => void (lostAt ??= Date.now()),
    /** Also one that the system has started, or that a protocol test has left behind. */
    noteUp(): void {
      if (endedBy === SYSTEM) endedBy = null;
      hasRival = false;
      lostAt = null;
      whyLetGo = 'it was back';
    },
    /** Nothing is wanted back any more; a tunnel that is up may stay. */
    letGo(why: string): void {
      if (lostAt !== null) whyLetGo = why;
      lostAt = null;
    },

    judgeConnect(): void {
      const isTapped = isTapOpen && Date.now() - tappedAt <= TAP_HOLDS_MS;
      isTapOpen = false;
      if (isTapped || isLost()) return;
      offences.push(`a connect that nobody asked for: ${lostAt === null ? whyLetGo : 'lost more than ten minutes ago'}`);
    },
    judgeOpen(origin: string): void {
      if (endedBy !== null) offences.push(`${origin} opened after the tunnel was ended by ${endedBy}`);
      // A connect may have been on its way before.
      else if (hasRival && origin !== 'first_connect') offences.push(`${origin} took the phone from another VPN`);
    },
  };
}
