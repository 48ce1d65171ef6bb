/*
 * Probes whether traffic leaves through the tunnel and turns the answer into store state, log
 * lines and, after a run of failures, one toast. validateTunnel picks the node and its expected
 * exits, runs the probe and passes the result to applyResult, whose boolean tells the caller only
 * whether to go on. The failure count lives in the closure and returns to zero on a verified
 * result, on noteVerified and when the tunnel closes.
 */
import { errorMessage } from '@/utils/common/check';
import type { Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { expectedExitIpsForNode, MERGED_VLESS_ID, rowOf, softValidationSkipForNode } from '@/utils/nodes/rows';
import { validateVpnDataPlaneSoft, type SoftValidationResult } from '@/utils/diagnostics/validation';
import type { DashboardContext } from '../context';
import { shownRows } from '../legacy/rows';

/** So many checks in a row without traffic, and the member hears of it. */
const SLOW_TOAST_AT = 5;

const CONCLUSIVE_REASONS = ['same-ip-as-underlay', 'unexpected-exit-ip'];
const REACH_GATE_FAILED = 'google-reach-gate-fail:';

/** Whether a check that verified nothing says nothing against the tunnel either. */
export function isInconclusiveSoftValidation(reason: string): boolean {
  if (CONCLUSIVE_REASONS.includes(reason)) return false;
  // A failed reach gate counts against the tunnel unless its text contains the timeout:
  // 'google-reach-gate-fail:aborted-5s-timeout' is inconclusive, the same prefix with another
  // ending is not. Reasons known to neither list are inconclusive too.
  return !reason.startsWith(REACH_GATE_FAILED) || reason.includes('aborted-5s-timeout');
}

/** For the logs of a sync: a switch between the backend's rows explains much that looks wrong. */
export function switchFacts({ store }: DashboardContext) {
  const { pendingSwitchRegion, isSwitchingNode } = store.get();
  return { pendingSwitchRegion, isSwitchingNode };
}

export function createValidation(context: DashboardContext) {
  const { store, inputs, events } = context;
  let softValidationFailures = 0;
  const forgetFailures = (): void => void (softValidationFailures = 0);

  /** False when the tunnel was taken down under the check. */
  function applyResult(result: SoftValidationResult): boolean {
    const { status, reason, ip, rawIp, throughput } = result;
    const data = { reason, probeIp: ip, rawIp, throughput, ...switchFacts(context) };
    if (reason === 'vpn-probe-cancelled') return false;
    if (reason === 'node-switch-in-flight') {
      const message = 'syncConnectionState: validation skipped due to in-flight switch (no state change)';
      logApp('info', message, switchFacts(context));
      return true;
    }
    // An inconclusive result also shows as unverified here; it differs only in that it leaves the
    // failure count alone.
    store.set({ softValidationState: status });
    if (status === 'verified') {
      softValidationFailures = 0;
    } else if (isInconclusiveSoftValidation(reason)) {
      const message =
        'syncConnectionState: soft validation inconclusive, bounded fallback (will revalidate on next sync)';
      logApp('info', message, data);
    } else {
      // Inconclusive results in between neither raise nor reset the count, so failed,
      // inconclusive, failed makes 2.
      const failureCount = ++softValidationFailures;
      logApp('warn', 'syncConnectionState: soft validation unverified, 保留連線', { ...data, failureCount });
      // Compared for equality, so the fifth failure shows the toast and the sixth stays silent
      // until a reset starts a new run.
      if (failureCount === SLOW_TOAST_AT) inputs.get().showToast('VPN 连接速度较慢，可考虑切换节点', 'info');
    }
    return true;
  }

  /** Checks whether traffic really leaves through the tunnel. Whatever it finds, the tunnel stays. */
  async function validateTunnel(): Promise<boolean> {
    store.set({ softValidationState: 'verifying' });
    logApp('info', 'syncConnectionState: native connected, soft-validating data plane');
    try {
      const { connectedRegion, selectedRegion } = store.get();
      // The connected node goes first, since the selection may have moved on to another row.
      const node = shownRows(context).find(({ id }) => id === (connectedRegion ?? selectedRegion)) ?? null;
      const row = rowOf(node);
      // A node without a backend row can skip the probe only by its id; with no node at all this
      // is false.
      const softValidationSkip = row ? softValidationSkipForNode(row) : node?.id === MERGED_VLESS_ID;
      const result = await validateVpnDataPlaneSoft(null, expectedExitIpsForNode(row), { softValidationSkip });
      return applyResult(result);
    } catch (error) {
      const data = { errorMessage: errorMessage(error), ...switchFacts(context) };
      logApp('warn', 'syncConnectionState: soft validation 內部錯誤，保留連線', data);
      return true;
    }
  }

  return { validateTunnel, noteVerified: forgetFailures, start: (): Stop => events.on('closed', forgetFailures) };
}

export type Validation = ReturnType<typeof createValidation>;
