/*
 * Reacts to reports of a broken video site while the tunnel is up and no handover is in progress.
 * An event is first counted in the shared findings, then may lead to a switch of node, then sets
 * the banner phase. If neither a switch nor the pool gate is involved, new url tests are requested
 * as well. Closing the tunnel resets the number of escalations kept here, but not the two times.
 */
import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { subscribeDiagnosticEvent, type DiagnosticEventPayload } from '@/utils/diagnostics/events';
import { reconnectManager } from '@/utils/reconnect-manager';
import type { DashboardContext } from '../context';
import type { Findings } from './findings';

/** Several probes tell of one failure; those so close together count once. */
const EMIT_WINDOW_MS = 15_000;
const ESCALATE_AT_EMITS = 2;
const MAX_ESCALATIONS = 2;
const ESCALATION_GAP_MS = 300_000;
const POOL_GATE = 'pool_diversity_gate:';

/** Hears that the video site does not get through the tunnel, and leaves the node when that keeps happening. */
export function followContentBreaks(context: DashboardContext, findings: Findings): Stop {
  const { store, clock, events, actions } = context;
  let escalationCount = 0;
  // These two hold across connections.
  let lastEscalationAt = 0;
  let lastEmitCountedAt = 0;

  // Returns true only if escalationSwitch accepted the move; too few counted events end it without
  // a log line.
  function escalate(why: string): boolean {
    const emitCount = findings.escalationEmitCount;
    if (emitCount < ESCALATE_AT_EMITS) return false;
    const isSpent = escalationCount >= MAX_ESCALATIONS;
    if (isSpent || clock.now() - lastEscalationAt < ESCALATION_GAP_MS) {
      // A spent budget is named before the cooldown when both apply.
      const data = { reason: isSpent ? 'max_per_session' : 'cooldown', emitCount, escalationCount };
      logApp('info', '[MemberEscalation] member_reeval_escalation_skipped', data);
      return false;
    }
    // A declined switch uses up neither budget nor gap, so the next event may try again.
    if (!actions.switch.escalationSwitch(why, emitCount)) return false;
    lastEscalationAt = clock.now();
    escalationCount += 1;
    return true;
  }

  function onYoutubeStillBroken(payload: DiagnosticEventPayload): void {
    const { source, errorKind, consecutiveFails, outboundTag, nodeId } = payload;
    if (!store.get().isVpnConnected) return;
    if (reconnectManager.isInNetworkHandoverGraceWindow()) {
      return logApp('info', '[Diagnostic] youtube_still_broken banner suppressed (handover grace)', { source });
    }
    // The window runs from the last counted event, not the last one heard: after a count at T, an
    // event at T + 14 s is passed over and one at T + 15 s counts.
    if (clock.now() - lastEmitCountedAt >= EMIT_WINDOW_MS) {
      lastEmitCountedAt = clock.now();
      findings.escalationEmitCount += 1;
    }
    const why = `event_bus_${source ?? 'unknown'}`;
    // Comes before the banner check, so that a failure already shown as lasting can still lead to
    // another node.
    const isEscalated = escalate(why);
    if (findings.diagnosticBanner?.phase === 'still_broken_after_retry') return;

    const { autoSwitchFiredCount } = findings;
    const isPoolDiversityGate = errorKind?.startsWith(POOL_GATE) === true;
    const isPostRebuildDegenerate = errorKind?.startsWith(`${POOL_GATE}degenerate_after_rebuild:`) === true;
    // With no automatic switch yet, 'pool_diversity_gate:degenerate_after_rebuild:1' still gives
    // the lasting phase, because a rebuild has already been tried.
    const hasTried = isPostRebuildDegenerate || autoSwitchFiredCount >= 1;
    const phaseSelected = hasTried ? 'still_broken_after_retry' : 'auto_switching';
    findings.noteBroken(phaseSelected, errorKind);
    const heard = { source, consecutiveFails, outboundTag, nodeId };
    const judged = { phaseSelected, autoSwitchFiredCount, isPoolDiversityGate, isPostRebuildDegenerate };
    logApp('warn', '[Diagnostic] event-bus surfaced banner', { ...heard, ...judged });
    if (!isEscalated && !isPoolDiversityGate) reconnectManager.requestUrltestReevaluate(why);
  }

  return stopAll(
    subscribeDiagnosticEvent('youtube_still_broken', onYoutubeStillBroken),
    events.on('closed', () => void (escalationCount = 0)),
  );
}
