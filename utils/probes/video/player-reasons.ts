/*
 * Sorts a player result into coarse reasons in two steps: the first names why no stream was tried,
 * and the second takes that name, with the statuses, to a likely obstacle.
 */
import type { InnerTubePlayerResult } from './player';

const PRECONDITION = /PRECONDITION|INVALID_ARGUMENT/i;

/** Why no stream of the player's answer was tried. */
export function deriveInnerTubeNotAttemptedReason(result: InnerTubePlayerResult): string {
  const { gvsStatus, unavailableKind, httpCode = 0, errorStatus = '' } = result;
  if (gvsStatus !== 'not_attempted' && gvsStatus !== 'player_unavailable') return 'gvs_attempted';
  if (unavailableKind === 'timeout' || unavailableKind === 'timeout_body') return 'player_timeout';
  if (unavailableKind === 'json_parse_fail') return 'player_json_parse_fail';
  if (httpCode === 200 && gvsStatus === 'player_unavailable') return 'player_200_no_streamingdata';
  // A missing status counts as 0 and lands here too, as do redirects and server errors.
  if (httpCode < 400 || httpCode > 499) return 'unclassified';
  // A precondition outweighs an auth word in the same text. A 400 without any error status
  // therefore reads as a failed precondition, a 400 with UNAUTHENTICATED as auth, and a 403 as
  // auth in either case.
  const blamesCaller = /UNAUTHENTICATED|PERMISSION_DENIED/i.test(errorStatus) && !PRECONDITION.test(errorStatus);
  return httpCode === 400 && !blamesCaller ? 'player_400_failed_precondition' : 'player_4xx_auth';
}

/** What most likely stands between this exit and the video. */
export function derivePlayerStatusClass(
  reason: string,
  playerStatus?: string | null,
  errorStatus?: string | null,
): string {
  // Checked first, so this reason stands even when the player also asks for a login.
  if (reason === 'player_400_failed_precondition') return 'missing_potoken_suspected';
  if (reason === 'player_4xx_auth' || playerStatus?.toUpperCase() === 'LOGIN_REQUIRED') return 'auth_gate';
  return PRECONDITION.test(errorStatus ?? '') ? 'precondition_other' : 'n/a';
}
