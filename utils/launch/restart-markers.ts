import { devConsole } from '@/platform/console';
import { asFiniteNumber, asRecord, asText, type JsonRecord } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';

const RESTART_WINDOW_MS = 10_000;

const head = (id: unknown) => asText(id)?.slice(0, 8) ?? 'none';

/** Time since a moment that the native part recorded; null when it recorded none. */
function since(moment: unknown): number | null {
  const at = asFiniteNumber(moment) ?? 0;
  return at > 0 ? Date.now() - at : null;
}

function reemitAgeBucket(age: number | null): string {
  if (age === null || age < 0) return 'unknown';
  if (age < 60_000) return 'under_60s';
  return age < 600_000 ? '60s_10m' : 'over_10m';
}

function noteStateRead(state: JsonRecord): void {
  const pending = Boolean(state['exitReemitPending']);
  const hasLastSession = asText(state['lastSessionId']) !== null;
  fireMarker('sprint43-exit-reemit-state-read', {
    platform: 'android',
    exit_reemit_pending: pending,
    has_last_session_id: hasLastSession,
    has_current_session_id: asText(state['currentSessionId']) !== null,
    has_last_close_at: since(state['lastCloseAtMs']) !== null,
    reemit_path: pending ? 'will_reemit' : hasLastSession ? 'no_pending_but_session_persisted' : 'no_state',
  });
}

/** Tells again of an exit that the ended process could no longer report. */
function repeatExit(state: JsonRecord): void {
  if (!state['exitReemitPending']) return;
  fireMarker('sprint42-app-exit-reason-reemit', {
    platform: 'android',
    phase: 'reemit',
    description_class: asText(state['exitDescriptionClass']) ?? 'none',
    last_exit_reason_code: asFiniteNumber(state['exitReasonCode']) ?? 0,
    seconds_since_last_exit_bucket: asText(state['exitSecondsBucket']) ?? 'unknown',
    cold_start_reason: asText(state['exitColdStartReason']) ?? 'unknown',
    reemit_age_bucket: reemitAgeBucket(since(state['exitCapturedAtMs'])),
    exit_process_class: asText(state['exitProcessClass']) ?? 'main',
    restart_kind: 'cold_start',
  });
}

/** A start right after the engine closed: closing it probably took the process down. */
function noteRestartAfterClose(state: JsonRecord): void {
  const age = since(state['lastCloseAtMs']);
  if (age === null || age >= RESTART_WINDOW_MS) return;
  const bucket = age < 500 ? '0_500' : age < 3000 ? '500_3000' : '3000_15000';
  fireMarker('sprint38-libbox-close-restart-detection', {
    platform: 'android',
    phase: 'restart_detected',
    ms_since_last_close_bucket: bucket,
    last_session_id_head: head(state['lastSessionId']),
    current_session_id_head: head(state['currentSessionId']),
    switch_driven_restart_suspected: true,
  });
  devConsole.log(`[Bootstrap] A-RNR-3 restart_detected fired (msBucket=${bucket})`);
}

/** Marks what the native part remembers of the process before this one. */
export function fireRestartMarkers(restartState: unknown): void {
  const state = asRecord(restartState) ?? {};
  noteStateRead(state);
  repeatExit(state);
  noteRestartAfterClose(state);
}
