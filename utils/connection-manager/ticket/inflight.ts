import { onAppStateChange } from '@/platform/app-state';
import { guarded } from '@/utils/common/guarded';
import { fireMarker } from '@/utils/fire-marker';
import type { ConnectionContext } from '../device';

const TICKET_TOTAL_DEADLINE_MS = 15_000;

type TicketAbortCause = 'user_disconnect' | 'underlay_lost' | 'captive' | 'captive_terminal';

const inflightTicketCalls = new Set<InflightTicketCall>();
let isSweepArmed = false;

/** One running call for a ticket, which others can abort until it has ended. */
export class InflightTicketCall {
  private readonly controller = new AbortController();
  readonly signal = this.controller.signal;
  /** What the backend has been asked for; null until then. */
  requested: ConnectionContext | null = null;
  private hasReachedDeadline = false;
  /** Null while the call is still looking after the access token, which is not part of its time. */
  private startedAtMs: number | null = null;
  private deadlineTimer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    inflightTicketCalls.add(this);
  }

  private get elapsedMs(): number {
    return this.startedAtMs === null ? 0 : Date.now() - this.startedAtMs;
  }

  get remainingMs(): number {
    return TICKET_TOTAL_DEADLINE_MS - this.elapsedMs;
  }

  startBudget(requested: ConnectionContext): void {
    this.requested = requested;
    this.startedAtMs = Date.now();
    this.deadlineTimer = setTimeout(() => this.abort('deadline'), TICKET_TOTAL_DEADLINE_MS);
    guarded(armTicketResumeSweep);
  }

  /** Only the first abort counts. */
  abort(cause: TicketAbortCause | 'deadline' | 'app_resume_expired'): void {
    if (this.signal.aborted) return;
    this.hasReachedDeadline = cause === 'deadline';
    this.controller.abort();
    this.end();
    fireMarker('ticket-total-deadline-abort', { elapsed_ms: this.elapsedMs, cause });
  }

  throwIfAborted(message = 'connect ticket call aborted'): void {
    if (!this.signal.aborted) return;
    const error = new Error(this.hasReachedDeadline ? 'ticket-total-deadline-abort' : message);
    throw Object.assign(error, { name: 'AbortError' });
  }

  end(): void {
    clearTimeout(this.deadlineTimer);
    inflightTicketCalls.delete(this);
  }
}

export function abortInflightTicketCalls(cause: TicketAbortCause): void {
  inflightTicketCalls.forEach((call) => call.abort(cause));
}

export const hasInflightTicketCalls = (): boolean => inflightTicketCalls.size > 0;

/** The connection that a running call has asked the backend for. */
export function requestedConnection(): ConnectionContext | null {
  return [...inflightTicketCalls].find((call) => call.requested)?.requested ?? null;
}

/** In the background the timer of a call stands still. */
function armTicketResumeSweep(): void {
  if (isSweepArmed) return;
  onAppStateChange((state) => {
    if (state !== 'active') return;
    inflightTicketCalls.forEach((call) => call.remainingMs < 0 && call.abort('app_resume_expired'));
  });
  isSweepArmed = true;
}
