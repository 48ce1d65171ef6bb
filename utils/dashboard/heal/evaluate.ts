/*
 * Turns each self-check report into a heal, the end of the session, a wait or nothing. A report
 * enters through enqueueVpn413Report, receives the engine's latest sequence numbers in a
 * microtask, settles the result of an awaited heal and only then is decided on. One that must wait
 * is parked in the session's single slot, and comes back through a reevaluation request, unless a
 * newer tunnel has overtaken it by then. A return to the foreground discards the parked report and
 * measures again.
 */
import { decideMemberRateLimitGate } from '@/utils/member-connection/backoff';
import { vedo, type TunTcpSelfcheckReport } from '@/utils/tunnel/engine';
import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../context';
import { performVpn413SelfHeal } from './heal';
import {
  countVpn413GlobalHealStarts,
  decideVpn413Heal,
  isCurrentCheck,
  noteVpn413SelfcheckResult,
  vpn413HealDelayMs,
} from './rules';
import { emitVpn413HealMarker, type HealSession } from './session';

type Report = TunTcpSelfcheckReport;

const AFTER_RATE_LIMIT_MS = 1_000;

/** The engine may have opened again since the report was made. */
function withLatestSeqs(report: Report): Report {
  const { openSeq: latestOpenSeq, loadSeq: latestLoadSeq } = vedo().getTunTcpSelfcheckSeqs();
  return { ...report, latestOpenSeq, latestLoadSeq };
}

function markSkip(reason: string, trigger: string, { origin, openSeq, loadSeq }: Report): void {
  emitVpn413HealMarker('decision', { action: 'skip', reason, trigger, origin, open_seq: openSeq, load_seq: loadSeq });
}

function healOutcome(report: Report): { outcome: string; reason?: string } {
  // The order matters: a report overtaken by a newer tunnel is cancelled whatever its verdict, and
  // a check aborted by a terminal close is cancelled and not merely unknown.
  if (!isCurrentCheck(report)) return { outcome: 'cancelled' };
  if (report.aborted && hasTerminalCloseSinceLastOpen()) return { outcome: 'cancelled', reason: 'terminal_close' };
  if (report.aborted || report.unavailable || report.verdict === 'unknown') return { outcome: 'recheck_unknown' };
  return { outcome: report.verdict === 'ok' ? 'healed' : 'still_broken' };
}

/** Decides what follows from each report of the self-check, and comes back to those that had to wait. */
export function createEvaluation(context: DashboardContext, session: HealSession) {
  const { store, held, clock, rebuild } = context;
  const { state, vpn413Timer } = session;

  /** The check of a heal's own tunnel tells whether the heal has worked. */
  function verifyHeal(report: Report, trigger: string): void {
    const { origin, openSeq, verdict, totalMs } = report;
    const awaited = state.vpn413AwaitingResult;
    // Only a check of the very tunnel that the heal opened may answer for it. The slot is emptied
    // right after, so one heal yields one result.
    if (origin !== 'self_heal' || awaited?.openSeq !== openSeq) return;
    state.vpn413AwaitingResult = null;
    const result = { heal_id: awaited.healId, attempt: awaited.attempt, ...healOutcome(report) };
    emitVpn413HealMarker('result', { ...result, verdict, origin, open_seq: openSeq, trigger, total_ms: totalMs });
  }

  function decide(report: Report, trigger: string, rateLimitRemainMs: number | null) {
    const { consecutive, terminal } = state.vpn413Session;
    const globalHealCount = countVpn413GlobalHealStarts(clock.now());
    // This is a single name, so at most one of the flags below is true; a switch and a refresh
    // share theirs.
    const running = rebuild.running();
    const decision = decideVpn413Heal({
      ...report,
      appState: held.appStateNow,
      isVpnConnected: store.get().isVpnConnected,
      terminalClosePending: hasTerminalCloseSinceLastOpen(),
      inFlight: {
        heal: running === 'heal',
        memberSwitch: running === 'switch' || running === 'refresh',
        memberReconnect: running === 'reconnect',
        busy: running === 'close' || running === 'test' || running === 'connect',
      },
      sessionTerminal: terminal,
      consecutiveHealCount: consecutive,
      globalHealCount,
      rateLimitRemainMs,
    });
    const { origin, path, verdict, openSeq: open_seq, loadSeq: load_seq } = report;
    const counts = { consecutive_count: consecutive, global_count: globalHealCount };
    emitVpn413HealMarker('decision', { ...decision, trigger, origin, path, verdict, open_seq, load_seq, ...counts });
    return decision;
  }

  function heal(report: Report, trigger: string): void {
    // A report that has sat out its pause is healed at once; otherwise it would be given a new
    // pause each time it came back. It is still decided on afresh, since the tunnel may have been
    // closed or replaced meanwhile.
    const delayMs = trigger === 'backoff_elapsed' ? 0 : vpn413HealDelayMs(report.origin);
    if (delayMs === 0) void performVpn413SelfHeal(context, session, report);
    else vpn413Timer.set(delayMs, () => enqueueVpn413Report(report, 'backoff_elapsed'));
  }

  function evaluateVpn413Selfcheck(report: Report, trigger: string): void {
    // Both notes come before the decision, which reads the session's counters: after a check that
    // is ok, the decision already sees a consecutive count of 0.
    noteVpn413SelfcheckResult(state.vpn413Session, report);
    verifyHeal(report, trigger);
    const gate = decideMemberRateLimitGate(clock.now(), { count: false });
    const { action, reason } = decide(report, trigger, gate.blocked ? gate.remainMs : null);
    if (action === 'heal') return heal(report, trigger);
    if (action === 'terminal') return session.enterVpn413Terminal(reason, 'still_broken', report);
    if (action !== 'defer') return;
    // There is one slot, so a later deferral replaces an earlier one.
    state.vpn413Deferred = report;
    // Only the rate limit has an end that can be computed: with 10,000 ms left the timer is set to
    // 11,000. Other deferrals wait until somebody asks for a reevaluation or the app comes to the
    // foreground.
    if (reason !== 'rate_limited' || !gate.blocked) return;
    vpn413Timer.set(gate.remainMs + AFTER_RATE_LIMIT_MS, () => requestVpn413Reevaluation('rate_limit_window_end'));
  }

  /** Decides once the handler that is running has returned, on the state that it leaves. */
  function enqueueVpn413Report(report: Report, trigger: string): void {
    queueMicrotask(() => evaluateVpn413Selfcheck(withLatestSeqs(report), trigger));
  }

  /** The deferred report, unless it is about a tunnel that is gone. */
  function takeDeferred(trigger: string): Report | null {
    if (!state.vpn413Deferred) return null;
    const report = withLatestSeqs(state.vpn413Deferred);
    // Emptied before the check, so that a report is handed out once. If it has to wait again, the
    // evaluation parks it anew.
    state.vpn413Deferred = null;
    if (isCurrentCheck(report)) return report;
    markSkip('deferred_superseded', trigger, report);
    return null;
  }

  function reevaluateDeferredVpn413(reason: string): void {
    const trigger = `reevaluate_${reason}`;
    const report = takeDeferred(trigger);
    if (report) evaluateVpn413Selfcheck(report, trigger);
  }

  function requestVpn413Reevaluation(reason: string): void {
    // By the time the microtask runs, another one may have taken the report; then nothing happens.
    if (state.vpn413Deferred) queueMicrotask(() => reevaluateDeferredVpn413(reason));
  }

  /** What was measured in the background may have been the phone's doing, so it is measured again. */
  function recheckDeferredVpn413OnForeground(): void {
    // The connection is tested first, so while no tunnel is shown as up the report stays parked.
    // Taking it only decides whether to measure; its verdict is not used.
    if (store.get().isVpnConnected && takeDeferred('foreground')) vedo().runTunTcpSelfcheckNow('foreground_recheck');
  }

  return { enqueueVpn413Report, requestVpn413Reevaluation, recheckDeferredVpn413OnForeground };
}
