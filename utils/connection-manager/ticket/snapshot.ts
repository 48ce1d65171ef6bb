/** What is remembered of the last ticket that any caller got. */
export interface IssuedTicketSnapshot {
  nodeId: number | null;
  issuedAtMs: number | null;
  expiresAtMs: number | null;
  ttlSec: number | null;
  /** Counts the tickets from 1; 0 before the first. */
  issueSeq: number;
}

let last: IssuedTicketSnapshot = { nodeId: null, issuedAtMs: null, expiresAtMs: null, ttlSec: null, issueSeq: 0 };

export const getLastIssuedTicketSnapshot = (): IssuedTicketSnapshot => ({ ...last });

/** Returns the ticket's number. */
export function recordIssuedTicketSnapshot(snapshot: Omit<IssuedTicketSnapshot, 'issueSeq'>): number {
  last = { ...snapshot, issueSeq: last.issueSeq + 1 };
  return last.issueSeq;
}
