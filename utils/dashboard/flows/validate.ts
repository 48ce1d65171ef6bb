import { errorMessage } from '@/utils/check';
import { logApp } from '@/utils/logger';
import type { DashboardContext, SoftValidationResult } from '../context';
import { isInconclusiveSoftValidation } from '../soft-validation';

/** So many checks in a row without traffic, and the member hears of it. */
const SLOW_TOAST_AT = 5;

/** False when the tunnel was taken down under the check. */
function applyResult({ store, held, inputs }: DashboardContext, result: SoftValidationResult): boolean {
  const { status, reason, ip, rawIp } = result;
  const data = { reason, probeIp: ip, rawIp };
  if (reason === 'vpn-probe-cancelled') return false;
  if (reason === 'node-switch-in-flight') {
    logApp('info', 'syncConnectionState: validation skipped due to in-flight switch (no state change)');
    return true;
  }
  store.set({ softValidationState: status });
  if (status === 'verified') {
    held.softValidationFailures = 0;
  } else if (isInconclusiveSoftValidation(reason)) {
    const message = 'syncConnectionState: soft validation inconclusive, bounded fallback (will revalidate on next sync)';
    logApp('info', message, data);
  } else {
    const failureCount = ++held.softValidationFailures;
    logApp('warn', 'syncConnectionState: soft validation unverified, 保留連線', { ...data, failureCount });
    if (failureCount === SLOW_TOAST_AT) inputs.get().showToast('VPN 连接速度较慢，可考虑切换节点', 'info');
  }
  return true;
}

/** Checks whether traffic really leaves through the tunnel. Whatever it finds, the tunnel stays. */
export async function validateTunnel(context: DashboardContext): Promise<boolean> {
  const { validateDataPlane } = context.services;
  if (!validateDataPlane) return true;
  context.store.set({ softValidationState: 'verifying' });
  logApp('info', 'syncConnectionState: native connected, soft-validating data plane');
  try {
    return applyResult(context, await validateDataPlane());
  } catch (error) {
    logApp('warn', 'syncConnectionState: soft validation 內部錯誤，保留連線', { errorMessage: errorMessage(error) });
    return true;
  }
}
