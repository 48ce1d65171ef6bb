/** What is left of the user's allowance, by the last heartbeat. */
export interface QuotaInfo {
  readonly remainingTrafficMb: number | null;
  readonly remainingDurationMinutes: number | null;
  readonly isLimited: boolean;
}

export const NO_QUOTA: QuotaInfo = { remainingTrafficMb: null, remainingDurationMinutes: null, isLimited: false };

/** A node's configuration has been rotated. */
export interface NodeRefreshNotice {
  nodeId: number;
  rotatedAt: string;
  reason: string | null;
}

/** Whoever wants to hear of the heartbeat stores a function here, and null when it goes away. */
export interface HeartbeatHooks {
  onQuotaUpdate: ((quotaInfo: QuotaInfo) => void) | null;
  /** The backend orders the connection to end; the message is for the user. */
  onForceDisconnect: ((message: string) => void) | null;
  onConnectionUnstable: ((failureCount: number) => void) | null;
  /** Of the running connection, up and down together. */
  getTrafficBytes: (() => number) | null;
  onNodeRefresh: ((notice: NodeRefreshNotice) => void | Promise<void>) | null;
}
