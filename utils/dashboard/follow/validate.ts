import { errorMessage } from '@/utils/common/check';
import type { Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { expectedExitIpsForNode, MERGED_VLESS_ID, rowOf, softValidationSkipForNode } from '@/utils/nodes/rows';
import type { DashboardContext } from '../context';
import { shownRows } from '../legacy/rows';
import { offered } from '../to-come';
import { isInconclusiveSoftValidation, type SoftValidationResult } from './soft-validation';

/** So many checks in a row without traffic, and the member hears of it. */
const SLOW_TOAST_AT = 5;

export function createValidation(context: DashboardContext) {
  const { store, inputs, events, actions } = context;
  let softValidationFailures = 0;
  const forgetFailures = (): void => void (softValidationFailures = 0);

  /** False when the tunnel was taken down under the check. */
  function applyResult(result: SoftValidationResult): boolean {
    const { status, reason, ip, rawIp, throughput } = result;
    const data = { reason, probeIp: ip, rawIp, throughput };
    if (reason === 'vpn-probe-cancelled') return false;
    if (reason === 'node-switch-in-flight') {
      logApp('info', 'syncConnectionState: validation skipped due to in-flight switch (no state change)');
      return true;
    }
    store.set({ softValidationState: status });
    if (status === 'verified') {
      softValidationFailures = 0;
    } else if (isInconclusiveSoftValidation(reason)) {
      const message = 'syncConnectionState: soft validation inconclusive, bounded fallback (will revalidate on next sync)';
      logApp('info', message, data);
    } else {
      const failureCount = ++softValidationFailures;
      logApp('warn', 'syncConnectionState: soft validation unverified, 保留連線', { ...data, failureCount });
      if (failureCount === SLOW_TOAST_AT) inputs.get().showToast('VPN 连接速度较慢，可考虑切换节点', 'info');
    }
    return true;
  }

  /** Checks whether traffic really leaves through the tunnel. Whatever it finds, the tunnel stays. */
  async function validateTunnel(): Promise<boolean> {
    // Without a check, the tunnel would count as "verifying" for ever.
    if (!offered(actions.toCome.validateVpnDataPlaneSoft)) return true;
    store.set({ softValidationState: 'verifying' });
    logApp('info', 'syncConnectionState: native connected, soft-validating data plane');
    try {
      const { connectedRegion, selectedRegion } = store.get();
      const node = shownRows(context).find(({ id }) => id === (connectedRegion ?? selectedRegion)) ?? null;
      const row = rowOf(node);
      const softValidationSkip = row ? softValidationSkipForNode(row) : node?.id === MERGED_VLESS_ID;
      const result = await actions.toCome.validateVpnDataPlaneSoft(null, expectedExitIpsForNode(row), { softValidationSkip });
      return !result || applyResult(result);
    } catch (error) {
      logApp('warn', 'syncConnectionState: soft validation 內部錯誤，保留連線', { errorMessage: errorMessage(error) });
      return true;
    }
  }

  return { validateTunnel, noteVerified: forgetFailures, start: (): Stop => events.on('closed', forgetFailures) };
}

export type Validation = ReturnType<typeof createValidation>;
