export interface CashierState {
  /** "error": the order or its page could not be read. "unavailable": this build has no web view. */
  status: 'loading' | 'ready' | 'error' | 'unavailable';
  /** Set while the status is "ready". */
  pageUrl: string | null;
  /** A close waits for the order's last word. */
  closing: boolean;
  pollPaused: boolean;
}

/** Why the order is asked about. "resume" repeats a query that the background interrupted. */
export type CheckTrigger = 'open' | 'foreground' | 'blocked' | 'page_failed' | 'manual' | 'poll' | 'resume' | 'close';
