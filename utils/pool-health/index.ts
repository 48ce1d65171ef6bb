/*
 * Sends the backend an event when a site answers a tunnel's exit with a bot challenge. The
 * caller's facts are completed from shared state: the last bound node and the last carrier
 * snapshot. Binding therefore has to come before a report that names no node.
 */
import { appInfo } from '@/platform/app-info';
import { apiFetch } from '@/utils/api-interceptor';
import { readAppVersion } from '@/utils/backend/fetch';
import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { deviceClassOf, getLastCarrierSnapshot } from '@/utils/telemetry/carrier';

interface BotChallenge {
  /** The node of the running tunnel, when none is named. */
  nodeId?: number;
  pool: string;
  target: string;
  challengeType: string;
  subClass?: string;
  httpStatus: number;
  bodyBytes: number;
  finalUrl: string | null;
}

const NODE_HEALTH_PATH = '/api/client/node-health-event';
const FINAL_URL_LIMIT = 512;

/**
 * Null until the first bind; a later bind replaces it and affects only later reports.
 */
let boundNodeId: number | null = null;

export function bindPoolHealthNode(nodeId: number): void {
  boundNodeId = nodeId;
}

/** Tells the backend, in the background, that a site takes a node's exit for a robot. */
export function reportPoolHealthBotChallengeDetected(challenge: BotChallenge): void {
  const phone = getLastCarrierSnapshot()?.info;
  // The spread comes first, so the completed `nodeId` and the shortened `finalUrl` replace the
  // caller's values. A named node wins over the bound one, even if its number is 0.
  const event = {
    event: 'bot_challenge_detected',
    ...challenge,
    nodeId: challenge.nodeId ?? boundNodeId,
    finalUrl: challenge.finalUrl?.slice(0, FINAL_URL_LIMIT) ?? null,
    carrier: phone?.carrierSlug || 'unknown',
    deviceClass: phone ? deviceClassOf(phone) : 'unknown',
    appVersion: readAppVersion(),
    platform: appInfo.platform,
    at: Date.now(),
  };
  apiFetch(NODE_HEALTH_PATH, event, { silent: true }).catch((error: unknown) =>
    logApp('warn', '[PoolHealth] event not sent', { event: event.event, error: errorMessage(error) }),
  );
}
