import type { OutboundFailureRecord } from '@/utils/outbound-ban-list';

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
  recordOutboundFailure(tag: string, threshold: number): Promise<OutboundFailureRecord>;
  recordOutboundSuccess(tag: string): Promise<void>;
  reportPoolHealthBotChallengeDetected(challenge: BotChallenge): void;
  requestUrltestReevaluate(reason: string): void;
}
