import { errorMessage } from '@/utils/common/check';
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';
import { isVpnDataPlaneFailure } from '@/utils/nodes/rows';
import { probeContentPlane } from '@/utils/probes/content';
import { probeGoogleReachability } from '@/utils/diagnostics/google-reach';
import { emitVersionMarker } from '@/utils/telemetry/app-session';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../../context';
import { issueTicket, withdrawPresence, type Attempt } from './attempt';
import { ConnectStopped } from './fence';
import { openVpn } from './open-vpn';
import { buildPoolProfile, setProfile, setRebuildRow } from './profile';
import { poolLine } from './target';

function reportAndProbe({ actions }: DashboardContext, { line, userId, preflightPrePromise }: Attempt): void {
  const { nodeId, protocol } = line;
  vedo().noteConnectAttemptSucceeded();
  reportConnectivity({ nodeId, eventType: 'connect_success', protocol });
  probeGoogleReachability(nodeId, protocol);
  void probeContentPlane({ nodeId, protocol, trigger: 'first-connect' });
  actions.diagnose.runPostVpnDiagnosticAndMaybeAutoSwitch(nodeId, { preflightPrePromise, userId });
}

/** An sk6 row that carries nothing gives way to the pool. Answers its profile; any other open failure stands. */
async function tryVlessAppFallback(context: DashboardContext, attempt: Attempt, openError: unknown): Promise<string> {
  const { fence, target, userId, line: from } = attempt;
  const [first] = target.pool;
  if (!first || from.protocol !== 'sk6' || !isVpnDataPlaneFailure(openError)) throw openError;
  const errorCode = errorMessage(openError);
  logApp('warn', 'SK6 資料通道驗證失敗，啟用 VLESS 應用層 fallback', {
    fromNodeId: from.nodeId,
    fromNodeName: from.nodeName,
    fallbackNodeIds: target.pool.map(({ id }) => id),
    errorCode,
  });
  await fence.whileWanted(withdrawPresence(fence, '切換 VLESS fallback 前斷開 SK6 在線狀態失敗'));
  const built = await fence.whileWanted(buildPoolProfile(attempt));
  attempt.line = poolLine(first);
  setRebuildRow(attempt, first);
  const profile = await setProfile(attempt, built);
  await issueTicket(attempt);
  logApp('log', 'VLESS fallback 設備在線狀態已上報', { userId, nodeId: first.id });
  await openVpn(context, attempt);
  const move = { fromOutbound: `node-${from.nodeId}`, toOutbound: `node-${first.id}` };
  reportConnectivity({ nodeId: first.id, eventType: 'fallback_switch', protocol: 'vless', errorCode, ...move });
  logApp('info', 'VPN 已透過 VLESS 應用層 fallback 打開成功');
  return profile;
}

function reportFailure({ line }: Attempt, error: unknown, openError: unknown): never {
  if (error instanceof ConnectStopped) throw error;
  const message = errorMessage(error);
  const { name: errorName = null, stack: errorStack = null } = error instanceof Error ? error : {};
  const originalError = errorMessage(openError);
  logApp('error', 'VPN 打開失敗', { error: message, originalError, errorName, errorMessage: message, errorStack });
  reportConnectivity({ nodeId: line.nodeId, eventType: 'connect_fail', protocol: line.protocol, errorCode: message });
  throw error;
}

/** Brings the tunnel up, and answers the profile that it runs on. */
export async function openLine(context: DashboardContext, attempt: Attempt, loaded: string): Promise<string> {
  let profile = loaded;
  logApp('info', '開始打開 VPN');
  try {
    await openVpn(context, attempt);
    logApp('info', 'VPN 打開成功');
    emitVersionMarker('vpn_connect');
  } catch (openError) {
    profile = await tryVlessAppFallback(context, attempt, openError).catch((error: unknown) =>
      reportFailure(attempt, error, openError),
    );
  }
  reportAndProbe(context, attempt);
  return profile;
}
