export interface CashierState {
  /** "error": the order could not be read. "unavailable": this build has no web view. */
  status: 'loading' | 'ready' | 'error' | 'unavailable';
  /** Set once the status is "ready". */
  pageUrl: string | null;
  /** The order was read, but its page did not load. */
  pageFailed: boolean;
  /** A close waits for the order's last word. */
  closing: boolean;
  pollPaused: boolean;
}

/** Why the order is asked about. "resume" repeats a query that the background interrupted. */
export type CheckTrigger = 'open' | 'foreground' | 'blocked' | 'manual' | 'poll' | 'resume' | 'close';
