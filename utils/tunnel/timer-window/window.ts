import type { TimerWindowModule } from '@/platform/native-modules';
import { errorMessage, type JsonRecord } from '@/utils/common/check';

export const TIMER_WINDOW_TICK_DEADLINE_MS = 2_000;

/** Answers of the native side: a window's id is 0 or more, and this one means "in the foreground". */
const REFUSED_IN_FOREGROUND = -1;
const NO_WINDOW = -3;

export interface TimerWindowHost {
  readonly native: TimerWindowModule;
  isForeground(): boolean;
  /** Calls back on every move out of the foreground. Returns the unsubscribe. */
  onBackground(callback: () => void): () => void;
  now(): number;
  log(message: string, data: JsonRecord): void;
  /** Runs the job as soon as timers run. */
  schedule(job: () => void): void;
}

export interface TimerWindowHandle {
  close(reason?: string): void;
}

interface TimerWindowRequest {
  reason: string;
  holdMs: number;
  /** Fields for the log lines. */
  context?: (() => JsonRecord) | undefined;
  onClose(): void;
}

/** Best-effort native call: neither a missing operation nor a failure reaches the caller. */
export async function callQuietly(call: () => Promise<unknown> | undefined): Promise<void> {
  try {
    await call();
  } catch {
    // The native side ends its windows on its own when it does not hear from us.
  }
}

/**
 * Keeps work alive while the app is in the background. Opened in the foreground, the window
 * waits for the background; closed before the native answer, it closes when that comes.
 */
export function openWindow(host: TimerWindowHost, request: TimerWindowRequest): TimerWindowHandle {
  const { native, now } = host;
  const { reason, holdMs } = request;
  let closedWith: string | null = null;
  let unsubscribe: (() => void) | null = null;
  let opened: { id: number; at: number } | null = null;
  let ticked = false;

  function log(event: string, data: JsonRecord): void {
    let context: JsonRecord = {};
    try {
      context = request.context?.() ?? {};
    } catch {
      // The line is still worth having without it.
    }
    host.log(`[TIMERWIN] ${event}`, { reason, ...data, ...context });
  }

  async function requestId(): Promise<number> {
    try {
      const id = await native.openTimerWindow?.(reason, holdMs);
      return typeof id === 'number' ? id : NO_WINDOW;
    } catch (error) {
      host.log('[TIMERWIN] open_failed', { reason, err: errorMessage(error) });
      return NO_WINDOW;
    }
  }

  async function openNative(late: boolean): Promise<void> {
    const requestedAt = now();
    const id = await requestId();
    if (id === REFUSED_IN_FOREGROUND) log('skipped_foreground', { source: 'native' });
    if (id < 0) return;
    if (closedWith !== null) {
      await closeNative(id, closedWith);
      return;
    }
    const at = now();
    opened = { id, at };
    if (late) log('late_open', { id, sinceRequestMs: at - requestedAt });
    host.schedule(() => tick(id, at));
  }

  const closeNative = (id: number, closeReason: string) =>
    callQuietly(() => native.closeTimerWindow?.(id, closeReason));

  /** The delay of the first timer shows whether the phone lets timers run. */
  function tick(id: number, openedAt: number): void {
    if (ticked) return;
    ticked = true;
    const delayMs = now() - openedAt;
    void callQuietly(() => native.ackTimerWindowTick?.(id, delayMs));
    if (delayMs <= TIMER_WINDOW_TICK_DEADLINE_MS) log('tick_ok', { id, delayMs });
    else log('tick_missing', { id, firedLateMs: delayMs, detectedAt: 'late_tick' });
  }

  function waitForBackground(): void {
    log('skipped_foreground', { source: 'js' });
    try {
      unsubscribe = host.onBackground(() => {
        unsubscribe?.();
        unsubscribe = null;
        void openNative(true);
      });
    } catch {
      // Without the app's state the work runs on without a window.
    }
  }

  if (host.isForeground()) waitForBackground();
  else void openNative(false);

  return {
    close(closeReason = 'done') {
      if (closedWith !== null) return;
      closedWith = closeReason;
      request.onClose();
      unsubscribe?.();
      unsubscribe = null;
      if (!opened) return;
      const { id, at } = opened;
      const heldMs = now() - at;
      if (!ticked && heldMs >= TIMER_WINDOW_TICK_DEADLINE_MS) {
        ticked = true;
        log('tick_missing', { id, heldMs, detectedAt: 'close' });
      }
      void closeNative(id, closeReason);
    },
  };
}
