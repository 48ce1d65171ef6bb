import { currentAppState } from '@/platform/app-state';
import { systemClock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';
import { openTimerWindow } from '@/utils/tunnel/timer-window';
import { Tally } from './tally';
import { isTunnelTaken } from './tunnel-taken';
import type { ReconnectState, ReconnectTrigger } from './types';

/** Longer than a check, and than the watchdog lets an attempt hang. */
const TIMER_WINDOW_MS = 240_000;

type StateListener = (from: ReconnectState, to: ReconnectState, trigger?: ReconnectTrigger) => void;

/** How the supervised tunnel stands, and the work on it. Both change by the moves below only. */
export class Episode {
  readonly tally = new Tally();
  private isOver = false;
  /** Until the tunnel has been found working. A check in between does not end it. */
  private trouble: 'reconnecting' | 'failed' | null = null;
  private reconnectingSince: number | null = null;
  private checkedFor: ReconnectTrigger | null = null;
  private work = new AbortController();
  private isAttemptDue = false;
  private readonly attemptTimer = createTimerSlot(systemClock);
  private timerWindow: ReturnType<typeof openTimerWindow> | null = null;

  constructor(
    private current: ReconnectState,
    private readonly onStateChange: StateListener,
  ) {}

  get state(): ReconnectState {
    return this.current;
  }

  get hasEnded(): boolean {
    return this.isOver;
  }

  /** Aborts when newer work, the watchdog or the end takes over. */
  get generation(): AbortSignal {
    return this.work.signal;
  }

  /** Also while the attempt runs: until something withdraws it, the episode needs nobody to take it over. */
  get hasAttempt(): boolean {
    return this.isAttemptDue;
  }

  get reconnectingForMs(): number {
    return this.reconnectingSince === null ? 0 : Date.now() - this.reconnectingSince;
  }

  /** Whether a check is under way that was begun for this. */
  isCheckingFor(trigger: ReconnectTrigger): boolean {
    return this.current === 'detecting' && this.checkedFor === trigger;
  }

  /** Ends whatever runs or waits: it stops at its next fence. Nothing begins while somebody else has the tunnel. */
  cutOff(): void {
    this.work.abort();
    if (!this.isOver && !isTunnelTaken()) this.work = new AbortController();
    this.withdrawAttempt();
  }

  /** Whatever ran before gives way: two runs would pull the tunnel from under each other. */
  beginCheck(trigger: ReconnectTrigger): void {
    this.cutOff();
    this.stayAwake();
    this.checkedFor = trigger;
    this.enter('detecting', trigger);
  }

  /** For a check that leads to nothing. */
  leaveCheck(trigger?: ReconnectTrigger): void {
    this.withdrawAttempt();
    this.enter(this.trouble ?? 'connected', trigger);
  }

  attemptIn(delayMs: number, trigger: ReconnectTrigger, attempt: () => void): void {
    this.enter('reconnecting', trigger);
    if (this.isOver) return;
    this.stayAwake();
    this.isAttemptDue = true;
    this.attemptTimer.set(delayMs, attempt);
  }

  /** Nothing goes on for now, so the phone may sleep. */
  withdrawAttempt(): void {
    this.isAttemptDue = false;
    this.attemptTimer.clear();
    this.timerWindow?.close();
  }

  /** The tunnel has been found working. Answers whether it had been in trouble. */
  settle(trigger?: ReconnectTrigger): boolean {
    const wasInTrouble = this.trouble !== null;
    this.trouble = null;
    this.tally.clear();
    this.withdrawAttempt();
    this.enter('connected', trigger);
    return wasInTrouble;
  }

  /**
   * Answers whether it did. In a pocket the tunnel may outlive a dead spot, and its ticket is renewed only while it is not
   * given up: the next check decides.
   */
  giveUp(trigger: ReconnectTrigger): boolean {
    if (currentAppState() !== 'active') {
      this.standBack();
      return false;
    }
    this.cutOff();
    this.enter('failed', trigger);
    return true;
  }

  /** The phone sleeps, and the tunnel with it. */
  suspend(): void {
    this.cutOff();
    this.enter('suspended');
  }

  /** For a return to the app that is not followed by a check. */
  wake(): void {
    if (this.current === 'suspended') this.enter('connected');
  }

  /** A login page has the tunnel's place. Nothing reconnects meanwhile, and nobody is told so. */
  standBack(): void {
    this.cutOff();
    if (this.current === 'detecting' || this.current === 'reconnecting') this.enter('connected');
  }

  /** Leaves nothing running. From here on the only move is to "idle". */
  end(): void {
    this.isOver = true;
    this.cutOff();
  }

  rest(): void {
    this.tally.clear();
    this.enter('idle');
  }

  /** Most tunnels are lost while the phone is in a pocket, where timers stand still. */
  private stayAwake(): void {
    this.timerWindow?.close();
    this.timerWindow = openTimerWindow('supervision', TIMER_WINDOW_MS);
  }

  private enter(state: ReconnectState, trigger?: ReconnectTrigger): void {
    const from = this.current;
    if (state === from || (this.isOver && state !== 'idle')) return;
    this.current = state;
    if (state === 'reconnecting' || state === 'failed') this.trouble = state;
    this.reconnectingSince = state === 'reconnecting' ? Date.now() : null;
    this.onStateChange(from, state, trigger);
  }
}
