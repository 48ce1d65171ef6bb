/*
 * Heals a tunnel in three stages, close, build and open, under one run obtained from rebuild.
 * After each awaited stage the code asks whether the run was stopped: a stopped run ends in
 * cancel, while an error without a stop ends the session through fail. Markers under one heal id
 * trace the progress. A successful open leaves vpn413AwaitingResult in the shared session state,
 * so the outcome stays undecided until the new tunnel has had its own check.
 */
import { logApp } from '@/utils/logger';
import { vedo, type TunTcpSelfcheckReport } from '@/utils/tunnel/engine';
import { runTunnelOp, TUNNEL_CLOSE_WAIT_MS } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../context';
import { buildInTime, failureCode } from '../rebuild/build';
import type { StopReason } from '../rebuild/rebuild';
import { memberConnectIntent, sessionRoutingMode } from '../state';
import { countVpn413GlobalHealStarts, noteVpn413HealAttempt } from './rules';
import { emitVpn413HealMarker, type HealSession } from './session';

const CANCELLED_BY: Record<StopReason, string> = {
  user_stop: 'user_stop',
  fail_open: 'user_stop',
  terminal_close: 'terminal_close',
  superseded: 'reaped',
};

/** Closes the tunnel and opens a new one to the same node. A heal that fails ends the session. Never rejects. */
export async function performVpn413SelfHeal(
  { store, clock, rebuild, actions }: DashboardContext,
  session: HealSession,
  report: TunTcpSelfcheckReport,
): Promise<void> {
  const { state } = session;
  // The error must be passed on: enterVpn413Terminal puts the node on cooldown only when there is
  // none, so a heal that broke midway does not count against the node.
  const fail = (code: string, error?: unknown) =>
    session.enterVpn413Terminal('heal_failed', `failed:${code}`, report, error);
  const nodeId = store.get().memberConnectedNodeId;
  if (nodeId === null) return fail('no_node', new Error('no_node'));

  const run = rebuild.begin('self_heal');
  const startedAt = clock.now();
  const target = { nodeId, intent: memberConnectIntent(store.get()) };
  const routingMode = sessionRoutingMode(store.get());
  state.vpn413Session.healSeq += 1;
  const healId = `${state.vpn413Session.id ?? 'nosession'}-h${state.vpn413Session.healSeq}`;
  // The attempt counts before the tunnel is touched, so a heal that fails or is cancelled uses up
  // the limits too. The count restarts after a clean check while healSeq runs on: heal, clean
  // check, heal gives an id ending in h2 with attempt 1.
  const attempt = noteVpn413HealAttempt(state.vpn413Session, startedAt);
  const base = { heal_id: healId, attempt, origin: report.origin, open_seq: report.openSeq, node_id: nodeId };
  // stage_ms runs from the start of the heal: a close of 300 ms followed by a build of 500 ms
  // gives 800 on 'built'.
  const mark = (phase: string, facts: object = {}) =>
    emitVpn413HealMarker(phase, { ...base, ...facts, stage_ms: clock.now() - startedAt });
  let stage = 'close';
  let hasOpened = false;

  function cancel(): void {
    if (hasOpened) {
      // Whoever dropped the wait for this heal's result has told how it ended.
      if (state.vpn413AwaitingResult?.healId !== healId) return;
      state.vpn413AwaitingResult = null;
    }
    mark('result', { outcome: 'cancelled', reason: CANCELLED_BY[run.stoppedBy() ?? 'superseded'], stage });
  }

  function awaitResult(): void {
    if (run.stoppedBy()) return;
    hasOpened = true;
    state.vpn413AwaitingResult = { healId, attempt, openSeq: vedo().getTunTcpSelfcheckSeqs().openSeq };
  }

  /** The wait for the lock may have been long. */
  async function close(): Promise<void> {
    if (run.stoppedBy() || (await run.endIfGone())) return;
    run.noteEngineCall();
    await vedo().close('vpn413_self_heal');
  }

  async function heal(): Promise<void> {
    await runTunnelOp('close_nonterminal', close, { waitMs: TUNNEL_CLOSE_WAIT_MS });
    if (run.stoppedBy()) return cancel();
    rebuild.noteAway();
    mark('closed');

    stage = 'build';
    const built = await buildInTime(target, { noWait: true }, routingMode);
    if (run.stoppedBy()) return cancel();
    mark('built');

    stage = 'open';
    const story = { reason: 'self_heal', askedNodeId: nodeId };
    if (!(await run.open(built, story, { onOpened: awaitResult }))) return cancel();
    const announce = () => logApp('info', '[PublicIP] refetch after vpn413 self-heal', { heal_id: healId });
    actions.follow.refetchPublicIpSoon(announce);
    mark('opened');
  }

  session.cancelVpn413AwaitingResult('superseded_by_heal');
  store.set({ reconnectState: 'reconnecting' });
  // This start is already in the ledger through noteVpn413HealAttempt, so global_count includes
  // it.
  const counts = { consecutive_count: attempt, global_count: countVpn413GlobalHealStarts(startedAt) };
  emitVpn413HealMarker('start', { ...base, ...counts });
  try {
    await heal();
  } catch (error) {
    if (run.stoppedBy()) return cancel();
    // Cleared first, because enterVpn413Terminal would otherwise report the awaited result as
    // cancelled on top of the failure.
    state.vpn413AwaitingResult = null;
    const code = failureCode(error, 'VPN413_HEAL_TIMEOUT_', 'VPN413_HEAL_FAILED');
    logApp('warn', '[VPN-413] 自癒失敗', { code, stage, healId });
    fail(code, error);
  } finally {
    run.end();
  }
}
