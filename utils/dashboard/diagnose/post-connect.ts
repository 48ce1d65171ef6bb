import { reportSlowProxyDrop } from '@/utils/connectivity-reporter';
import { logApp, logger } from '@/utils/logger';
import { autoReport } from '@/utils/logs/auto-report';
import {
  logDiagnosticDiff,
  runPreflightDiagnostic,
  waitForUrltestConvergence,
  type PreflightDiagnosticResult,
} from '@/utils/preflight-diagnostic';
import {
  createA3SkipStreak,
  createEarlyDeniedWindow,
  VPN609_EARLY_DENIED_WINDOW_MS,
  VPN609_MARKER,
} from '@/utils/probes/cleanup';
import { readEngineState } from '@/utils/probes/engine-state';
import { getVpnProbeScope, isVpnProbeScopeActive } from '@/utils/probes/scope';
import { reconnectManager } from '@/utils/reconnect-manager';
import { recordSlowProxySample } from '@/utils/slow-proxy-drop-list';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import type { Findings } from './findings';
import { switchProtocol } from './protocol-switch';

export interface PostVpnDiagnosticOptions {
  /** How the network stood before the tunnel. */
  preflightPrePromise?: Promise<PreflightDiagnosticResult | null>;
  /** 0 for a member; only another user's protocol is ever switched. */
  userId: number;
  openStartedAtMs?: number;
  suppressSlowProxy?: boolean;
  /** Called when the probes do not run after all. */
  onA3Skipped?(): void;
  /** Without a picture of the network before, probes that have run count as a clean comparison. */
  clearOnPostRanWithoutPre?: boolean;
}

const noteFailure = (error: unknown) => logApp('warn', '[PreflightDiagnostic] post-vpn failed', error);

/** Compares the network through a new tunnel with the one before it, and sends the support what was found. */
export function createPostVpnDiagnostic(context: DashboardContext, findings: Findings) {
  const { clock, actions } = context;
  const earlyDeniedWindow = createEarlyDeniedWindow();
  const a3SkipStreak = createA3SkipStreak();

  /** Probes through a node that turns the member away would only blame the sites. */
  function isSkippedForDenial(windowId: number, nodeId: number, waitedMs: number): boolean {
    const { denied, firstDeniedMs } = earlyDeniedWindow.verdict(windowId);
    const { action, streak } = a3SkipStreak.decide(denied, nodeId);
    const facts = { node_id: nodeId, streak, first_denied_ms: firstDeniedMs };
    if (action === 'forced') logApp('info', `${VPN609_MARKER} a3_forced_after_skips`, facts);
    if (action !== 'skip') return false;
    logApp('info', `${VPN609_MARKER} a3_skip_denied`, {
      ...facts,
      window_ms: VPN609_EARLY_DENIED_WINDOW_MS,
      waited_ms: waitedMs,
      renew_attempts: actions.ticket.refreshAttempts(),
      escalation_emits: findings.escalationEmitCount,
    });
    return true;
  }

  function judgeOutboundSpeed(nodeId: number, { tls_timing_google: timing }: PreflightDiagnosticResult): void {
    const selectedOutbound = vedo().getSelectedSubOutbound();
    const totalMs = timing.total_ms ?? 0;
    if (!selectedOutbound) return;
    const { newlyDropped, slowCount, dropDurationMs } = recordSlowProxySample(selectedOutbound, totalMs);
    if (!newlyDropped) return;
    const data = { selectedOutbound, totalMs, slowCount, dropDurationMs };
    logApp('warn', '[fix-D] outbound dropped via slow-proxy gate', data);
    reconnectManager.requestUrltestReevaluate('slow_proxy_drop');
    if (nodeId > 0) reportSlowProxyDrop({ nodeId, outboundTagBefore: selectedOutbound, latencyMs: totalMs });
  }

  function startAfresh(): void {
    findings.clear();
    actions.ticket.resetRefreshBudget();
  }

  async function compare(nodeId: number, post: PreflightDiagnosticResult, options: PostVpnDiagnosticOptions) {
    const pre = await options.preflightPrePromise;
    const diff = pre ? logDiagnosticDiff(pre, post) : null;
    if (!options.suppressSlowProxy) judgeOutboundSpeed(nodeId, post);
    if (diff?.shouldBannerYoutubeBroken) {
      return switchProtocol(context, findings, { nodeId, userId: options.userId, diff });
    }
    if (diff) return startAfresh();
    if (!options.clearOnPostRanWithoutPre) return;
    startAfresh();
    const cleared = 'banner,auto_switch_fired,escalation_emit,ticket_refresh_attempt,ticket_refresh_last_at';
    logApp('info', '[VPN638] switch_pre_skipped', { node_id: nodeId, cleared });
  }

  async function diagnose(nodeId: number, options: PostVpnDiagnosticOptions): Promise<void> {
    const windowId = earlyDeniedWindow.begin(options.openStartedAtMs ?? clock.now());
    const scope = getVpnProbeScope();
    const seen = [vedo().getMemberAuthzLastDeniedAtMs(), vedo().getMemberAuthzLastUnavailableAtMs()];
    for (const at of seen.sort((one, other) => one - other)) earlyDeniedWindow.noteDenied(at);

    const { poolSize, waitedMs } = await waitForUrltestConvergence();
    const gate = `[PreflightDiagnostic] post-vpn gate: urltest pool size=${poolSize} waited=${waitedMs}ms`;
    logApp('info', gate, { currentNodeId: nodeId, poolSize, waitedMs });

    /** The engine is asked too: the system may have ended the tunnel without a word. */
    async function isTunnelGone(stage: string): Promise<boolean> {
      const isKept = () => isVpnProbeScopeActive(scope);
      if (isKept() && (await readEngineState(clock)) !== 'gone' && isKept()) return false;
      logApp('info', `${VPN609_MARKER} postvpn_scope_stop`, { node_id: nodeId, stage, waited_ms: waitedMs });
      return true;
    }

    if ((await isTunnelGone('before_run')) || isSkippedForDenial(windowId, nodeId, waitedMs)) return options.onA3Skipped?.();
    const post = await runPreflightDiagnostic('post-vpn');
    // What was measured is worth its report, even if nothing can be made of it here.
    if (!(await isTunnelGone('after_run'))) await compare(nodeId, post, options).catch(noteFailure);
  }

  async function diagnoseAndReport(nodeId: number, options: PostVpnDiagnosticOptions): Promise<void> {
    await diagnose(nodeId, options);
    await logger.flush();
    // A report that cannot be sent has told its own log.
    await autoReport({ fullSession: false });
  }

  return {
    noteDenied: (): void => earlyDeniedWindow.noteDenied(clock.now()),

    /** Returns at once; the rest runs beside the tunnel. */
    runPostVpnDiagnosticAndMaybeAutoSwitch(nodeId: number, options: PostVpnDiagnosticOptions): void {
      diagnoseAndReport(nodeId, options).catch(noteFailure);
    },
  };
}
