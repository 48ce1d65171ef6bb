/*
 * Handles a tunnel through which the video site still fails, from the decision whether a switch is
 * allowed to the rebuild of the profile. switchProtocol turns away members and invalid nodes,
 * trigger asks for the switch and chooses the banner phase, and reemit applies it. They share the
 * findings: the count that reemit raises decides the phase in later runs.
 */
import { errorMessage } from '@/utils/common/check';
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';
import type { PreflightDiff } from '@/utils/preflight-diagnostic';
import { triggerAutoProtocolSwitch, type ProtocolSwitchWish } from '@/utils/protocol-switch';
import { reconnectManager } from '@/utils/reconnect-manager';
import type { DashboardContext } from '../context';
import type { Findings } from './findings';

const REASON = 'tls_youtube_still_broken';
const NO_APPLY_MS = 10_000;

/**
 * Catches its own errors, because trigger does not wait for it and the catch in switchProtocol
 * would not see them.
 */
async function reemit(findings: Findings, forceProtocol: string, disabledTags: readonly string[]) {
  try {
    const result = await reconnectManager.reemitProfileAndReload({ forceProtocol, disabledTags, reason: REASON });
    logApp('info', '[autoProtocolSwitch] rebuild result', { ...result, forceProtocol });
    // A rebuild that was refused or threw leaves the count as it was, so it does not use up a
    // hopeful try.
    if (result.applied) findings.autoSwitchFiredCount += 1;
  } catch (error) {
    logApp('warn', '[autoProtocolSwitch] rebuild exception', { error: errorMessage(error) });
  }
}

async function trigger(findings: Findings, wish: ProtocolSwitchWish, errorKind?: string) {
  const answer = await triggerAutoProtocolSwitch(wish);
  if (!answer.fired) {
    // A cooldown with one applied switch behind it gives 'still_broken_after_retry'; with none, or
    // for another reason, the phase is 'cooldown'.
    const hasTried = answer.skippedReason === 'cooldown' && findings.autoSwitchFiredCount >= 1;
    return findings.noteBroken(hasTried ? 'still_broken_after_retry' : 'cooldown', errorKind);
  }

  const { userId, currentNodeId: nodeId } = wish;
  const { forceProtocol, disabledTags } = answer.hint;
  void reemit(findings, forceProtocol, disabledTags);
  reconnectManager.requestUrltestReevaluate(`auto_protocol_switch_${REASON}`);
  // The rebuild just started cannot have raised the count yet, so this sees earlier switches only:
  // 0 or 1 is hopeful, 2 is not.
  const isHopeful = findings.autoSwitchFiredCount < 2;
  findings.noteBroken(isHopeful ? 'auto_switching' : 'still_broken_after_retry', errorKind);
  if (isHopeful) {
    findings.autoSwitchNoApplyTimer.set(NO_APPLY_MS, () => {
      const data = { userId, nodeId, forceProtocol, firedCount: findings.autoSwitchFiredCount };
      logApp('warn', '[autoProtocolSwitch] switch_failed_no_native_apply', data);
      // A phase that a later run has set in the meantime stays. The closing of the tunnel clears
      // this timer.
      if (findings.diagnosticBanner?.phase === 'auto_switching') findings.diagnosticBanner = null;
    });
  }
  // An empty kind is reported as 'youtube_broken:unknown' too, not only a missing one.
  const errorCode = `youtube_broken:${errorKind || 'unknown'}`;
  reportConnectivity({ nodeId, eventType: 'diagnostic_auto_protocol_switch', errorCode });
}

/** The tunnel carries connections, and yet not the video site: another protocol may. A member's is never changed. */
export async function switchProtocol(
  { inputs }: DashboardContext,
  findings: Findings,
  { nodeId: currentNodeId, userId, diff }: { nodeId: number; userId: number; diff: PreflightDiff },
): Promise<void> {
  const postErrorKind = diff.postErrorKinds.tls_youtube;
  // Only an explicit false forbids it; a permission that is not set counts as granted.
  const canAccessVless = inputs.get().permissions.canAccessVless !== false;
  const message = '[Diagnostic] tls_youtube STILL_BROKEN + tcp_google FIXED_BY_VPN — auto-protocol-switch attempt';
  const { autoSwitchFiredCount } = findings;
  logApp('warn', message, { postErrorKind, states: diff.states, currentNodeId, autoSwitchFiredCount });

  // Runs started by the dashboard's own events pass user 0 and end here, with a log line and no
  // banner. If both conditions hold, the member reason is logged.
  if (userId === 0 || currentNodeId <= 0) {
    const isMember = userId === 0;
    const reason = isMember ? 'pregate_member_lane_no_numeric_userid' : 'pregate_invalid_nodeid';
    const handoverGrace = reconnectManager.isInNetworkHandoverGraceWindow();
    const data = { userId, currentNodeId, canAccessVless, postErrorKind, handoverGrace };
    logApp('info', `[autoProtocolSwitch] skipped — ${reason}`, { lane: isMember ? 'member' : 'legacy', ...data });
    return;
  }
  try {
    // Awaited inside the try, so that a rejected request is logged here and the diagnosis can
    // still send its report.
    await trigger(findings, { userId, currentNodeId, reason: REASON, canAccessVless }, postErrorKind);
  } catch (error) {
    logApp('warn', '[autoProtocolSwitch] caller exception', { error: errorMessage(error) });
  }
}
