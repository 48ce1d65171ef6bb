/*
 * Takes a connect by hand from the chosen row to a supervised tunnel. The engine is initialized
 * first; then come the target, the user id and preferred IPs, the profile, the open and the
 * hand-over to the supervisor. One fence is made per call and handed down the steps, so that a
 * stop ends the wait in progress with `ConnectStopped`. Both a stop and a failure withdraw the
 * presence, but the stop ends as false and the failure goes on to the caller.
 */
import { boxModule } from '@/platform/native-modules';
import { captivePortalState } from '@/utils/captive-portal';
import { errorMessage } from '@/utils/common/check';
import { isVpnFocusNotReady } from '@/utils/tunnel/consent-focus';
import { ConnectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { autoReport } from '@/utils/logs/auto-report';
import { runPreflightDiagnostic } from '@/utils/preflight-diagnostic';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../../context';
import { withdrawPresence, type Attempt } from './attempt';
import { ConnectStopped, createFence, type Fence } from './fence';
import { openLine } from './open';
import { loadProfileUnlessRefused, userIdOf } from './refusals';
import { supervise } from './supervise';
import { chooseTarget, lineOf } from './target';

const LONGEST_SHOWN_MESSAGE = 60;

async function initialize({ inputs }: DashboardContext, fence: Fence): Promise<void> {
  logApp('info', '開始初始化 vedo');
  try {
    await fence.whileWanted(vedo().initialize());
    logApp('info', 'vedo 初始化成功');
  } catch (error) {
    // A stop is no fault of the engine: it goes on without an error log, a report or a toast.
    if (error instanceof ConnectStopped) throw error;
    const message = errorMessage(error);
    const facts = { platform: 'android', nativeModuleAvailable: Boolean(boxModule()) };
    logApp('error', 'vedo 初始化失敗', { error: message, errorMessage: message, ...facts });
    void autoReport({ vpnStatus: 'init_failed:android', lastError: message });
    // A message of 75 characters is shown as its first 60 and three dots; the log and the report
    // keep it whole.
    const shown = message.length > LONGEST_SHOWN_MESSAGE ? `${message.slice(0, LONGEST_SHOWN_MESSAGE)}...` : message;
    if (!isVpnFocusNotReady(error)) inputs.get().showToast(`VPN 初始化失敗：${shown}`, 'error');
    throw error;
  }
}

async function connect(context: DashboardContext, fence: Fence, selectedRegion: number): Promise<boolean> {
  // Without a picture of the network before the tunnel, the one after it is simply not compared.
  const preflightPrePromise = runPreflightDiagnostic('pre-vpn').catch(() => null);
  const { token, showToast } = context.inputs.get();
  if (!token) {
    logApp('error', 'Token 不存在');
    showToast('未获取登录信息，请重新登录', 'error');
    return false;
  }
  await initialize(context, fence);
  const target = await chooseTarget(context, fence, selectedRegion);
  if (!target) return false;

  const userId = await fence.whileWanted(userIdOf(token));
  const preferredIps = await fence.whileWanted(ConnectionManager.getPreferredIPs());
  const line = lineOf(target);
  const attempt: Attempt = { fence, target, preferredIps, preflightPrePromise, line, userId, ticket: null };
  const loaded = await loadProfileUnlessRefused(context, attempt);
  if (loaded === null) return false;
  // The open is awaited before `supervise` is entered, so one that fails leaves the supervisor
  // without a tunnel to watch.
  supervise(context, attempt, await fence.whileWanted(openLine(context, attempt, loaded)));
  return true;
}

/**
 * Connects to a row or to the merged entry; run it inside `runVpnOperation`, which tells of a rejection.
 * False when the user has been told why not, or when a stop has overtaken it.
 */
export async function startVpnForRegion(context: DashboardContext, selectedRegion: number): Promise<boolean> {
  const { held } = context;
  const fence = createFence();
  // Left set by an earlier quota stop, this would make the supervisor's callbacks pass over the
  // next used-up quota and hide a failed reconnect.
  held.quotaStopPending = false;
  logApp('info', 'VPN 連接開始', { selectedRegion });
  captivePortalState.endPause('connect_by_hand');
  vedo().beginConnectAttempt();
  try {
    return await connect(context, fence, selectedRegion);
  } catch (error) {
    await withdrawPresence(fence);
    if (!(error instanceof ConnectStopped)) throw error;
    logApp('info', 'VPN 連線已取消', { selectedRegion });
    return false;
  }
}
