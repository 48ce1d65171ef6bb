import { systemClock, type Clock } from '@/utils/common/clock';
import { within } from '@/utils/common/deadline';
import { guarded } from '@/utils/common/guarded';
import type { Stop } from '@/utils/common/timers';
import type { OpenOrigin } from '@/utils/tunnel/engine';

/** Longest waits behind the operation before; afterwards the work runs beside it. */
export const TUNNEL_OPEN_WAIT_MS = 70_000;
export const TUNNEL_CLOSE_WAIT_MS = 10_000;

/** A terminal close ends the session as the member sees it; any other close does not. */
type TunnelOpLabel = 'open' | 'close_terminal' | 'close_nonterminal';

/**
 * What whoever opens a tunnel must know of the others. Take it before the first wait, and ask it after every
 * one, the open included.
 */
export interface TunnelClaim {
  /** The tunnel has been closed for good since: the work ends here, and its own tunnel goes down. */
  isStopped(): boolean;
  /** A newer open has reached the engine, after any stop too: the tunnel is that one's, and not to be closed. */
  isSuperseded(): boolean;
  /** Call it before the engine is first touched. */
  markNativeEntered(): void;
}

export interface TunnelOpContext extends TunnelClaim {
  readonly label: TunnelOpLabel;
  readonly seq: number;
  /** The operation that still held the tunnel when this one was called. */
  readonly waitedBehind: TunnelOpLabel | null;
  /** Whether the wait ran out, so that the work runs beside that operation. */
  readonly overlapped: boolean;
  readonly waitedMs: number;
}

/** "begins" comes before the close waits for its turn, "ended" also when it has failed. */
type TerminalCloseMoment = 'begins' | 'ended';

export type TunnelLockEvent =
  | { event: 'wait_timeout'; label: TunnelOpLabel; waited_ms: number; holder: TunnelOpLabel }
  | { event: 'reaped_post_open'; label: TunnelOpLabel; origin: OpenOrigin; close_ok: boolean };

interface QueuedOp {
  readonly label: TunnelOpLabel;
  readonly done: Promise<void>;
  settled: boolean;
}

/** One queue for everything that opens or closes the tunnel, first in, first out. */
export function createTunnelLock(clock: Clock = systemClock) {
  let counter = 0;
  let lastTerminalCloseSeq = 0;
  let lastWorkingCloseSeq = 0;
  /** The last terminal close after which a tunnel was there all the same. */
  let lastOutlivedCloseSeq = 0;
  let lastNativeEnteredOpenSeq = 0;
  let unsettledCount = 0;
  let tail: QueuedOp | null = null;
  let reporter: ((event: TunnelLockEvent) => void) | null = null;
  const closeListeners = new Set<(moment: TerminalCloseMoment) => void>();

  function report(event: TunnelLockEvent): void {
    try {
      reporter?.(event);
    } catch {
      // Telemetry must not hold up the tunnel.
    }
  }

  /** When a tunnel was last known to be there, or on its way. */
  const lastTunnelSeq = (): number => Math.max(lastNativeEnteredOpenSeq, lastOutlivedCloseSeq);

  const holder = (): QueuedOp | null => (tail?.settled === false ? tail : null);

  const claim = (seq: number): TunnelClaim => ({
    isStopped: () => lastTerminalCloseSeq > seq,
    isSuperseded: () => lastNativeEnteredOpenSeq > Math.max(seq, lastTerminalCloseSeq),
    markNativeEntered: () => void (lastNativeEnteredOpenSeq = Math.max(lastNativeEnteredOpenSeq, seq)),
  });

  const tellOfClose = (moment: TerminalCloseMoment): void =>
    [...closeListeners].forEach((listener) => guarded(() => listener(moment)));

  async function runTunnelOp<T>(
    label: TunnelOpLabel,
    body: (context: TunnelOpContext) => Promise<T>,
    { waitMs }: { waitMs: number },
  ): Promise<T> {
    const seq = ++counter;
    // Recorded before any wait, so that an open still running learns of it.
    if (label === 'close_terminal') lastTerminalCloseSeq = seq;

    const before = holder();
    let release = (): void => undefined;
    const own: QueuedOp = { label, settled: false, done: new Promise((resolve) => (release = resolve)) };
    tail = own;
    unsettledCount += 1;

    if (label === 'close_terminal') tellOfClose('begins');

    const context = { ...claim(seq), label, seq, waitedBehind: before?.label ?? null, overlapped: false, waitedMs: 0 };
    try {
      if (before) {
        const calledAt = clock.now();
        context.overlapped = await within(
          before.done.then(() => false),
          waitMs,
          true,
          clock,
        );
        context.waitedMs = clock.now() - calledAt;
        if (context.overlapped) {
          report({ event: 'wait_timeout', label, waited_ms: context.waitedMs, holder: before.label });
        }
      }
      const result = await body(context);
      if (label === 'close_terminal') lastWorkingCloseSeq = Math.max(lastWorkingCloseSeq, seq);
      return result;
    } catch (error) {
      // After a close that has worked there is no tunnel left to outlive this one.
      if (seq === lastTerminalCloseSeq && lastWorkingCloseSeq <= lastTunnelSeq()) lastOutlivedCloseSeq = seq;
      throw error;
    } finally {
      own.settled = true;
      unsettledCount -= 1;
      release();
      // One that waits its turn has the last word.
      if (seq === lastTerminalCloseSeq) tellOfClose('ended');
    }
  }

  return {
    runTunnelOp,

    /** For an open that drives the engine beside the lock: it waits for nobody, and nobody waits for it. */
    claimTunnel: (): TunnelClaim => claim(++counter),

    /** What a new operation would have to wait for. */
    tunnelOpHolder: (): TunnelOpLabel | null => holder()?.label ?? null,

    /** Whether a terminal close overtook this open, so that its fresh tunnel must go down again. */
    shouldReapOpen: ({ label, isStopped, isSuperseded }: TunnelOpContext): boolean =>
      label === 'open' && isStopped() && !isSuperseded(),

    /** For whoever has no claim: the tunnel is going down for good, or has gone. A close that it outlived does not count. */
    hasTerminalCloseSinceLastOpen: (): boolean => lastTerminalCloseSeq > lastTunnelSeq(),

    /** For whoever keeps the tunnel up. */
    onTerminalClose(listener: (moment: TerminalCloseMoment) => void): Stop {
      closeListeners.add(listener);
      return () => void closeListeners.delete(listener);
    },

    /**
     * The system may start a tunnel by itself. Call this before asking the engine, and what it returns when a
     * tunnel is up. It counts only when nothing held the lock at the question: the answer may be about that.
     */
    beginLookForTunnel(): () => void {
      const closeSeq = unsettledCount === 0 ? lastTerminalCloseSeq : 0;
      return () => void (lastOutlivedCloseSeq = Math.max(lastOutlivedCloseSeq, closeSeq));
    },

    /** Ends all work on the present tunnel as a terminal close does, for a caller that replaces it. */
    supersedeTunnel(): TunnelClaim {
      lastTerminalCloseSeq = ++counter;
      tellOfClose('ended');
      return claim(counter);
    },

    reportReapedPostOpen: ({ label }: Pick<TunnelOpContext, 'label'>, origin: OpenOrigin, closeOk: boolean): void =>
      report({ event: 'reaped_post_open', label, origin, close_ok: closeOk }),

    setTunnelLockReporter: (next: ((event: TunnelLockEvent) => void) | null): void => {
      reporter = next;
    },
  };
}

export const {
  runTunnelOp,
  claimTunnel,
  tunnelOpHolder,
  shouldReapOpen,
  hasTerminalCloseSinceLastOpen,
  onTerminalClose,
  beginLookForTunnel,
  supersedeTunnel,
  reportReapedPostOpen,
  setTunnelLockReporter,
} = createTunnelLock();
