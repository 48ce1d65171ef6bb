import { warmResumeText } from '@/hooks/useWarmResumeText';
import type { VeltraneHomeProps, WarmResumePhase } from '@/utils/dashboard';

export type ConnectState = 'disconnected' | 'connecting' | 'connected' | 'disconnecting';

export function connectState({
  disconnecting,
  isConnected,
  isBusy,
}: Pick<VeltraneHomeProps, 'disconnecting' | 'isConnected' | 'isBusy'>): ConnectState {
  if (disconnecting) return 'disconnecting';
  if (isConnected) return 'connected';
  return isBusy ? 'connecting' : 'disconnected';
}

/** The first look at the engine holds the button, also over a tunnel that is shown as up already. */
export function isWaiting(props: VeltraneHomeProps): boolean {
  const state = connectState(props);
  return props.isInitialSyncing && (state === 'disconnected' || state === 'connected');
}

export const pillTexts: Record<ConnectState, string> = {
  disconnected: '点击连接',
  connecting: '连接中',
  connected: '断开连接',
  disconnecting: '关闭中',
};

export interface Subtitle {
  text: string;
  testID: string;
  tone: 'quiet' | 'link' | 'danger';
}

const plain = (text: string): Subtitle => ({ text, testID: 'keloHome.subtitle', tone: 'quiet' });

/** The line below the connect button. */
export function subtitleOf(props: VeltraneHomeProps, shownPhase: WarmResumePhase): Subtitle {
  const { isConnected, warmResumePhase = 'idle', isSwitching, lineUnavailable, pendingSyncHint, blockedHint } = props;
  if (isConnected && warmResumePhase !== 'idle' && shownPhase !== 'hold') return plain(warmResumeText(shownPhase));
  switch (connectState(props)) {
    case 'disconnecting':
      return plain('正在关闭，请稍后');
    case 'connected':
      return plain(
        lineUnavailable && !isSwitching
          ? '当前线路暂时无法使用 · 可切换节点或断开后重试'
          : '已为您保护连接 · 点按主按钮可断开',
      );
    case 'connecting':
      return plain('正在寻找最快线路 · 请稍候');
    case 'disconnected':
  }
  if (pendingSyncHint) {
    const tone = pendingSyncHint.onAction ? 'link' : 'quiet';
    return { text: pendingSyncHint.text, testID: 'keloHome.pendingSyncHint', tone };
  }
  if (blockedHint) return { text: blockedHint, testID: 'keloHome.blockedHint', tone: 'danger' };
  return plain('连接最佳位置');
}

export type LineTone = 'good' | 'brand' | 'passing';

const badges: Record<ConnectState, { label: string; tone: LineTone }> = {
  disconnecting: { label: '关闭中', tone: 'passing' },
  connected: { label: '安全连接中', tone: 'good' },
  connecting: { label: '连接中', tone: 'passing' },
  disconnected: { label: '未连接', tone: 'brand' },
};

/** The state of the line in a word. */
export function statusBadge(props: VeltraneHomeProps): { label: string; tone: LineTone } {
  const state = connectState(props);
  if (props.isSwitching) return { label: '切换中', tone: 'passing' };
  if (state === 'connected' && props.rtReconnecting) return { label: '连接中', tone: 'passing' };
  if (state === 'connected' && props.lineUnavailable) return { label: '当前线路不可用', tone: 'passing' };
  return badges[state];
}

/** Whether a warm resume shows that it is at work. */
export const makesSure = (phase: WarmResumePhase | undefined) => phase === 'confirming' || phase === 'recovering';

/** What the light around the connect button tells. */
export type Glow = 'calm' | 'passing' | 'trouble' | 'out';

export function glowOf(props: VeltraneHomeProps): Glow {
  const state = connectState(props);
  if (props.isNetworkOffline || state === 'disconnecting') return 'out';
  if (state === 'connecting') return 'passing';
  if (state === 'disconnected') return props.isInitialSyncing || props.periodQuota?.exhausted ? 'out' : 'calm';
  if (props.isSwitching || props.rtReconnecting || makesSure(props.warmResumePhase)) return 'passing';
  return props.lineUnavailable ? 'trouble' : 'calm';
}
