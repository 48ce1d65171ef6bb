export interface OutboundFailureRecord {
  newlyBanned: boolean;
  failCount: number;
  bannedUntil: number;
  banDurationMs: number;
}

export interface BotChallenge {
  nodeId: number;
  pool: string;
  target: string;
  challengeType: string;
  subClass?: string;
  httpStatus: number;
  bodyBytes: number;
  finalUrl: string | null;
}

/** What the probe needs of the services that supervise a tunnel of the access-token lane. */
export interface GoogleReachServices {
  recordOutboundFailure(tag: string, threshold: number): OutboundFailureRecord;
  recordOutboundSuccess(tag: string): void;
  reportPoolHealthBotChallengeDetected(challenge: BotChallenge): void;
  requestUrltestReevaluate(reason: string): void;
}
