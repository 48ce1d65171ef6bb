export type RefreshTrigger = 'renewal' | 'invalid' | 'ge_fallthrough' | 'entitlement_denied' | 'entitlement_changed';

export interface MemberTicketRefreshOutcome {
  /** "ok" when a new ticket is in force; else why the refresh was skipped, or the code of its failure. */
  code: string;
  /** Of the new ticket. */
  nodeId: number | null;
  httpStatus: number;
  boAction?: string;
  retryAfterSeconds?: number;
  /** The ticket came, and did not get into force. */
  applyFailed?: boolean;
  /** With "throttled". */
  throttledUntil?: number;
}
