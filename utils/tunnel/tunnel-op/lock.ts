import { systemClock, type Clock } from '@/utils/common/clock';
import { within } from '@/utils/common/deadline';
import type { OpenOrigin } from '@/utils/tunnel/engine';

/** Longest waits behind the operation before; afterwards the work runs beside it. */
export const TUNNEL_OPEN_WAIT_MS = 70_000;
export const TUNNEL_CLOSE_WAIT_MS = 10_000;

/** A terminal close ends the session as the member sees it; any other close does not. */
type TunnelOpLabel = 'open' | 'close_terminal' | 'close_nonterminal';

export interface TunnelOpContext {
  readonly label: TunnelOpLabel;
  readonly seq: number;
  /** The operation that still held the tunnel when this one was called. */
  readonly waitedBehind: TunnelOpLabel | null;
  /** Whether the wait ran out, so that the work runs beside that operation. */
  readonly overlapped: boolean;
  readonly waitedMs: number;
  /** An open calls this before it first touches the engine. */
  markNativeEntered(): void;
}

/** What came after an open: after a stop its tunnel must go down, after a newer open the tunnel is that one's. */
type Overtaker = 'stop' | 'open';

/** An open that drives the engine beside the lock, as those of brands without member sign-in do. */
export interface UnlockedOpen {
  /** The last thing that has come since it began, or null. Ask after every wait, the open included. */
  overtakenBy(): Overtaker | null;
  /** Whether a terminal close has come since it began, also when a newer open has followed that. */
  isStopped(): boolean;
  /** Call it before the engine is first touched. */
  markNativeEntered(): void;
}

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
  /** The last terminal close after which a tunnel was there all the same. */
  let lastOutlivedCloseSeq = 0;
  let lastNativeEnteredOpenSeq = 0;
  let unsettledCount = 0;
  let tail: QueuedOp | null = null;
  let reporter: ((event: TunnelLockEvent) => void) | null = null;

  function report(event: TunnelLockEvent): void {
    try {
      reporter?.(event);
    } catch {
      // Telemetry must not hold up the tunnel.
    }
  }

  const holder = (): QueuedOp | null => (tail?.settled === false ? tail : null);

  function overtakerOf(seq: number): Overtaker | null {
    if (Math.max(lastTerminalCloseSeq, lastNativeEnteredOpenSeq) <= seq) return null;
    return lastTerminalCloseSeq > lastNativeEnteredOpenSeq ? 'stop' : 'open';
  }

  function noteNativeEntered(seq: number): void {
    lastNativeEnteredOpenSeq = Math.max(lastNativeEnteredOpenSeq, seq);
  }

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

    const context = {
      label,
      seq,
      waitedBehind: before?.label ?? null,
      overlapped: false,
      waitedMs: 0,
      markNativeEntered: () => {
        if (label === 'open') noteNativeEntered(seq);
      },
    };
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
      return await body(context);
    } catch (error) {
      if (seq === lastTerminalCloseSeq) lastOutlivedCloseSeq = seq;
      throw error;
    } finally {
      own.settled = true;
      unsettledCount -= 1;
      release();
    }
  }

  return {
    runTunnelOp,

    /** Call it before the open's first wait. It waits for nobody, and nobody waits for it. */
    beginUnlockedOpen(): UnlockedOpen {
      const seq = ++counter;
      return {
        overtakenBy: () => overtakerOf(seq),
        isStopped: () => lastTerminalCloseSeq > seq,
        markNativeEntered: () => noteNativeEntered(seq),
      };
    },

    /** What a new operation would have to wait for. */
    tunnelOpHolder: (): TunnelOpLabel | null => holder()?.label ?? null,

    /** Whether a terminal close overtook this open, so that its fresh tunnel must go down again. */
    shouldReapOpen: ({ label, seq }: Pick<TunnelOpContext, 'label' | 'seq'>): boolean =>
      label === 'open' && overtakerOf(seq) === 'stop',

    /** Whether a newer open has reached the engine, so that the tunnel is no longer this one's to close. */
    isOpenSuperseded: ({ seq }: Pick<TunnelOpContext, 'seq'>): boolean => overtakerOf(seq) === 'open',

    hasTerminalCloseSinceLastOpen: (): boolean => lastTerminalCloseSeq > lastNativeEnteredOpenSeq,

    /** The same, unless that close has failed or a tunnel was found after it: that one wants looking after. */
    isTunnelEnding: (): boolean =>
      lastTerminalCloseSeq > lastNativeEnteredOpenSeq && lastTerminalCloseSeq !== lastOutlivedCloseSeq,

    /**
     * The system may start a tunnel by itself. Call this before asking the engine, and what it returns when a
     * tunnel is up. It counts only when nothing held the lock at the question: the answer may be about that.
     */
    beginLookForTunnel(): () => void {
      const closeSeq = unsettledCount === 0 ? lastTerminalCloseSeq : 0;
      return () => void (lastOutlivedCloseSeq = Math.max(lastOutlivedCloseSeq, closeSeq));
    },

    /** Keep it before a long sequence and compare afterwards: it moves with every terminal close. */
    getLastTerminalCloseSeq: (): number => lastTerminalCloseSeq,

    /** Ends all work on the present tunnel as a terminal close does, for a caller that replaces it. Gives the new number. */
    supersedeTunnel: (): number => (lastTerminalCloseSeq = ++counter),

    reportReapedPostOpen: ({ label }: Pick<TunnelOpContext, 'label'>, origin: OpenOrigin, closeOk: boolean): void =>
      report({ event: 'reaped_post_open', label, origin, close_ok: closeOk }),

    setTunnelLockReporter: (next: ((event: TunnelLockEvent) => void) | null): void => {
      reporter = next;
    },
  };
}

export const {
  runTunnelOp,
  beginUnlockedOpen,
  tunnelOpHolder,
  shouldReapOpen,
  isOpenSuperseded,
  hasTerminalCloseSinceLastOpen,
  isTunnelEnding,
  beginLookForTunnel,
  getLastTerminalCloseSeq,
  supersedeTunnel,
  reportReapedPostOpen,
  setTunnelLockReporter,
} = createTunnelLock();
