/*
 * Tells whether a throughput marker has been fired yet, and waits a little if none has. The
 * exported check takes a verdict, pauses and takes the next one, with the attempt number carried
 * along in the verdict itself. A verdict reached after waiting is fired as a marker; one that is
 * ready at the first look is just returned.
 */
import { sleepUnlessAborted } from '@/utils/common/deadline';
import { fireMarker, getFireMarkerCount } from '@/utils/fire-marker';
import { THROUGHPUT_MARKER } from './throughput';

const CHECKS = 3;
const PAUSE_MS = 5_000;
/**
 * One fired tag is enough. Their order decides which one is reported when both have been fired.
 */
const READY_TAGS = [THROUGHPUT_MARKER, 'sprint31-first-connect-throughput-window'];

export interface DataPlaneReadiness {
  ready: boolean;
  attempt_index: number;
  wait_ms: number;
  ready_at_ms: number | null;
  matched_tag: string | null;
  final_outcome: 'ready' | 'unknown_after_15s';
}

function evaluateDataPlaneReadiness(attemptIndex: number, waitMs: number): DataPlaneReadiness {
  const tag = READY_TAGS.find((one) => getFireMarkerCount(one) > 0) ?? null;
  const ready = tag !== null;
  return {
    ready,
    attempt_index: attemptIndex,
    wait_ms: waitMs,
    ready_at_ms: ready ? waitMs : null,
    matched_tag: tag,
    final_outcome: ready ? 'ready' : 'unknown_after_15s',
  };
}

/**
 * Waits a little for the process's first throughput sample, so that video is not judged on a
 * tunnel that carries nothing yet. Resolves to null when the signal ends the wait.
 */
export async function checkDataPlaneReady(signal: AbortSignal): Promise<DataPlaneReadiness | null> {
  const startedAt = Date.now();
  let verdict = evaluateDataPlaneReadiness(1, 0);
  if (verdict.ready) return verdict;
  // The first look came before the loop, so three checks mean two pauses at most.
  while (!verdict.ready && verdict.attempt_index < CHECKS) {
    await sleepUnlessAborted(PAUSE_MS, signal);
    // Must come straight after the pause: an aborted wait yields neither a further verdict nor a
    // marker.
    if (signal.aborted) return null;
    verdict = evaluateDataPlaneReadiness(verdict.attempt_index + 1, Date.now() - startedAt);
  }
  fireMarker('sprint32-data-plane-gate-decision', {
    attempt_index: verdict.attempt_index,
    wait_ms: verdict.wait_ms,
    final_outcome: verdict.final_outcome,
    data_plane_ready_at_ms: verdict.ready_at_ms,
    matched_tag: verdict.matched_tag,
    platform: 'android',
  });
  return verdict;
}
