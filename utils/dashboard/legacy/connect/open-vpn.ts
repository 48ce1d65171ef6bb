import { errorMessage } from '@/utils/common/check';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { validateVpnDataPlaneSoft } from '@/utils/diagnostics/validation';
import { vedo } from '@/utils/tunnel/engine';
import { reapStoppedTunnel } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../../context';
import type { Attempt } from './attempt';
import type { Fence } from './fence';

interface Expectation {
  /** The phone's address before the tunnel. */
  previousIp: string;
  expectedExitIps: readonly string[];
  softValidationSkip: boolean;
}

const SKIPPED_REASONS = ['node-switch-in-flight', 'vpn-probe-cancelled'];

/** Whatever the check finds, the tunnel stays. */
async function validate({ store, actions }: DashboardContext, expected: Expectation): Promise<void> {
  const { previousIp, expectedExitIps, softValidationSkip } = expected;
  try {
    const result = await validateVpnDataPlaneSoft(previousIp, expectedExitIps, { softValidationSkip });
    if (SKIPPED_REASONS.includes(result.reason)) {
      return logApp('info', 'VPN 資料通道驗證跳過（node switch in-flight, 保留 verifying 狀態）');
    }
    const { status, reason, ip, rawIp, throughput } = result;
    store.set({ softValidationState: status });
    if (status === 'unverified') {
      return logApp('warn', 'VPN 資料通道暫未驗證（保留連線）', {
        ...expected,
        probeIp: ip,
        rawIp,
        reason,
        throughput,
      });
    }
    actions.follow.noteVerified();
    logApp('info', 'VPN 資料通道驗證成功（soft）', { ...expected, vpnExitIp: ip, reason, throughput });
  } catch (error) {
    logApp('warn', 'VPN 資料通道 soft validation 內部錯誤（保留連線）', {
      ...expected,
      errorMessage: errorMessage(error),
    });
    store.set({ softValidationState: 'unverified' });
  }
}

async function takeBack(fence: Fence): Promise<void> {
  if (fence.isStopped()) return reapStoppedTunnel(fence, 'connect_cancelled_post_open');
  const noteFailure = (failure: unknown) => logApp('error', 'VPN open 失敗後關閉本機 VPN 也失敗', failure);
  await fence.whileWanted(vedo().close('open_rollback').catch(noteFailure));
}

/** Opens the tunnel of the profile that the engine holds. When it rejects, the tunnel is closed again. */
export async function openVpn(context: DashboardContext, { fence, line }: Attempt): Promise<void> {
  const { inputs, rebuild, actions } = context;
  const { expectedExitIps, softValidationSkip } = line;
  const expected = { previousIp: inputs.get().publicIp.ip, expectedExitIps, softValidationSkip };
  logApp('info', 'openVpn: native open start', { ...expected, platform: 'android' });
  try {
    await fence.whileWanted(vedo().open({ isReported: true }));
    await fence.whileWanted(vedo().resetNetworkStack());
  } catch (error) {
    await takeBack(fence).finally(() => rebuild.showTunnel(false));
    throw error;
  }
  logApp('info', 'openVpn: native tunnel reported connected, validating data plane', expected);
  rebuild.showTunnel(true, { softValidationState: 'verifying' });
  void actions.follow.attachTrafficListener({ isNewTunnel: true });
  connectionManager.resumeHeartbeat();
  void validate(context, expected);
}
