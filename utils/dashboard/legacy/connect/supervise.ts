import { logApp } from '@/utils/logger';
import { parseRotationPolicy } from '@/utils/nodes/rows';
import { reconnectManager, type ReconnectCallbacks } from '@/utils/reconnect-manager';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../../context';
import type { Attempt } from './attempt';
import { asWorkers } from './profile';
import type { Line, Target } from './target';

function showNode({ store }: DashboardContext, { regionId, nodeName }: Pick<Line, 'regionId' | 'nodeName'>): void {
  store.set({ selectedRegion: regionId, connectedRegion: regionId, connectedNodeName: nodeName });
}

async function endForQuota({ held, inputs, actions }: DashboardContext, message: string): Promise<void> {
  // The supervisor goes on after a close that failed, and is then refused again.
  if (held.quotaStopPending) return;
  held.quotaStopPending = true;
  logApp('warn', 'auto-reconnect quota 用罄，先驗證 native terminal 再反映斷線', { message });
  inputs.get().showToast(message || '流量已用完，請兌換後再連線', 'error');
  actions.notices.handleUpgrade();
  await actions.close.closeVpn('quota_expired');
  held.quotaStopPending = false;
  reconnectManager.stop();
}

function callbacksOf(context: DashboardContext): ReconnectCallbacks {
  const { store, held, inputs, rebuild, actions } = context;

  function showTunnel(node: Pick<Line, 'regionId' | 'nodeName'>): void {
    showNode(context, node);
    void actions.follow.syncConnectionState();
  }

  /** What comes of a reconnect in a pocket shows when the user is back, and the tunnel is then checked again. */
  function tellOfReconnect(text: string, type: 'info' | 'error' = 'info'): void {
    if (held.appStateNow === 'active') inputs.get().showToast(text, type);
  }

  function showFailure(): void {
    if (held.quotaStopPending) return logApp('info', 'quota safe-stop 尚在確認，failed state 不清 connected UI');
    rebuild.showTunnel(false);
    tellOfReconnect('连接中断，请手动重连', 'error');
  }

  return {
    onStateChange(reconnectState, trigger, attempt) {
      store.set({ reconnectState, retryCount: reconnectState === 'connected' ? 0 : attempt });
      if (reconnectState === 'connected') held.quotaStopPending = false;
      if (reconnectState === 'failed') showFailure();
      if (reconnectState !== 'reconnecting') return;
      actions.follow.expectTrafficReset();
      tellOfReconnect(trigger === 'rotation' ? '正在輪替通道，會短暫重連' : '網路不穩定，正在重新連線...');
    },

    onAttemptChange: (retryCount) => store.set({ retryCount }),

    onReconnect() {
      rebuild.showTunnel(true, { reconnectState: 'connected', retryCount: 0 });
      actions.follow.expectTrafficReset();
    },

    onTunnelRestored(node) {
      const before = store.get().connectedRegion;
      showTunnel(node);
      // One that was not shown as down would keep the address of its old node.
      if (before !== null && before !== node.regionId) actions.follow.refetchPublicIpSoon();
    },

    onTunnelReloaded(node) {
      if (!store.get().isVpnConnected) showTunnel(node);
    },

    onReconnectFailed() {
      store.set({ reconnectState: 'failed' });
      if (!held.quotaStopPending) rebuild.showTunnel(false, { connectedRegion: null, connectedNodeName: null });
    },

    onVpnConsentRequired(errorReason) {
      logApp('warn', 'auto-reconnect 偵測到 VPN 同意未授權,停止重連並導去授權', { errorReason });
      inputs.get().showToast('请在系统对话框授权 VPN 后再重试连接', 'error');
      // Whatever comes of the question, the next connect asks again.
      vedo()
        .requestVpnConsent('reconnect')
        .catch(() => undefined);
    },

    // A close that fails has told the user so, and the tunnel still shows as up.
    onQuotaExhausted: (message) => void endForQuota(context, message).catch(() => undefined),

    onNodeDown(nodeId) {
      logApp('warn', '節點被標記為 down，嘗試切換', { nodeId });
      tellOfReconnect('当前节点异常，正在切换...');
    },
  };
}

/** What the supervisor needs to rotate, probe and rebuild one row; the merged entry has none of it. */
function rowFacts({ row: { ip, port, config, nodeType }, pool }: Target) {
  const vlessWorkers = pool.length > 0 ? asWorkers(pool) : null;
  return {
    rotationPolicy: parseRotationPolicy(config),
    coldStartProbeTarget: { serverIp: ip, serverPort: port, nodeConfigJson: config },
    buildParams: { lineIP: ip, port, nodeConfigJson: config, nodeType, vlessWorkers, overridePreferredIPs: null },
  };
}

/** Shows the new tunnel's node and hands the tunnel to the supervisor, which has it until it is stopped. */
export function supervise(context: DashboardContext, { target, line, userId, ticket }: Attempt, profile: string): void {
  const { nodeId, nodeName, connectionMode, expectedExitIps } = line;
  logApp('log', 'VPN 啟動完成');
  showNode(context, line);
  reconnectManager.setCallbacks(callbacksOf(context));
  reconnectManager.start({
    profile,
    nodeId,
    userId,
    connectionMode,
    nodeName,
    expectedExitIps,
    profileSessionExpiresAt: ticket?.expiresAt ?? null,
    ...(!target.isMerged && rowFacts(target)),
  });
}
