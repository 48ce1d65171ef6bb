/*
 * Answers signed-in users about their tier, takes node health events and bumps a user's config
 * version on request. Each handler gets its user from the session wrapper, so none of them checks
 * a token itself. Health events are kept in arrival order in an array that the caller can read,
 * while the rotation times stay private.
 */
import * as s from 'superstruct';
import type { JsonRecord } from '@/utils/common/check';
import { success, type Routes } from '../exchange';
import { isoTime, SECOND, type World } from '../world';
import { REFUSALS } from './refusals';
import { ROUTES } from './routes';
import type { Sessions } from './sessions';
import type { User } from './users';

const ROTATION_GAP_MS = 30 * SECOND;
const android = s.literal('android');

const healthEvent = s.object({
  event: s.literal('bot_challenge_detected'),
  nodeId: s.integer(),
  pool: s.string(),
  target: s.string(),
  challengeType: s.string(),
  subClass: s.optional(s.string()),
  httpStatus: s.integer(),
  bodyBytes: s.integer(),
  finalUrl: s.nullable(s.size(s.string(), 0, 512)),
  carrier: s.string(),
  deviceClass: s.string(),
  appVersion: s.string(),
  platform: android,
  at: s.union([s.number(), s.string()]),
});

/** What a user's app asks and tells beside its connection. */
export function createUpkeep({ now }: World, sessions: Sessions) {
  const healthEvents: JsonRecord[] = [];
  // Keyed by the user object, so all sessions of one user share the same waiting time.
  const rotatedAt = new Map<User, number>();

  const routes: Routes = {
    [ROUTES.tier]: sessions.user((_, { user }) =>
      success({
        tierName: user.tierName,
        downloadLimitMbps: user.speedLimitMbps,
        uploadLimitMbps: user.speedLimitMbps / 2,
        currentDownloadBps: 0,
        currentUploadBps: 0,
        isThrottled: false,
        throttleReason: '',
      }),
    ),

    [ROUTES.nodeHealth]: sessions.user(({ body }) => {
      if (!s.is(body, healthEvent)) return REFUSALS.malformed;
      healthEvents.push(body);
      return success(null);
    }),

    [ROUTES.rotateConfig]: sessions.user(({ body }, { user }) => {
      if (!s.is(body, s.object({ platform: android }))) return REFUSALS.malformed;
      // A user without an entry counts as last rotated infinitely long ago and passes. After 29
      // seconds 29,000 < 30,000 is refused; at exactly 30 seconds it passes.
      if (now() - (rotatedAt.get(user) ?? -Infinity) < ROTATION_GAP_MS) return REFUSALS.rateLimited;
      // Noted only on success, so refused attempts do not prolong the wait.
      rotatedAt.set(user, now());
      user.configVersion += 1;
      return success({ rotated: true, platform: 'android', configVersion: user.configVersion, bumpedAt: isoTime(now()) });
    }),
  };

  return { routes, healthEvents };
}
