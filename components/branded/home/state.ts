import { warmResumeText } from '@/hooks/useWarmResumeText';
import type { LineState, VeltraneHomeProps, WarmResumePhase } from '@/utils/dashboard';

/** What the connect button and its pill are drawn as. */
export type ConnectState = 'disconnected' | 'connecting' | 'connected' | 'restoring' | 'disconnecting';

export type LineTone = 'good' | 'brand' | 'passing';

/** What the light around the connect button tells. */
export type Glow = 'calm' | 'passing' | 'trouble' | 'out';

interface LineLook {
  button: ConnectState;
  /** The line below the button. */
  subtitle: string;
  /** The state in a word. */
  badge: { label: string; tone: LineTone };
  glow: Glow;
}

const PROTECTED = '已为您保护连接 · 点按主按钮可断开';
const UNAVAILABLE = '当前线路暂时无法使用 · 可切换节点或断开后重试';

const passing = (label: string): LineLook['badge'] => ({ label, tone: 'passing' });
const good: LineLook['badge'] = { label: '安全连接中', tone: 'good' };

export const lineLooks: Record<LineState, LineLook> = {
  down: { button: 'disconnected', subtitle: '连接最佳位置', badge: { label: '未连接', tone: 'brand' }, glow: 'calm' },
  connecting: {
    button: 'connecting',
    subtitle: '正在寻找最快线路 · 请稍候',
    badge: passing('连接中'),
    glow: 'passing',
  },
  protected: { button: 'connected', subtitle: PROTECTED, badge: good, glow: 'calm' },
  checking: { button: 'connected', subtitle: PROTECTED, badge: good, glow: 'passing' },
  switching: { button: 'connected', subtitle: PROTECTED, badge: passing('切换中'), glow: 'passing' },
  crossing: { button: 'restoring', subtitle: '正在切换 · 请稍候', badge: passing('切换中'), glow: 'passing' },
  restoring: { button: 'restoring', subtitle: '正在恢复连接 · 请稍候', badge: passing('连接中'), glow: 'passing' },
  unsure: { button: 'restoring', subtitle: '正在确认连接状态 · 请稍候', badge: passing('确认中'), glow: 'passing' },
  unavailable: { button: 'connected', subtitle: UNAVAILABLE, badge: passing('当前线路不可用'), glow: 'trouble' },
  retrying: { button: 'connected', subtitle: UNAVAILABLE, badge: passing('连接中'), glow: 'passing' },
  disconnecting: { button: 'disconnecting', subtitle: '正在关闭，请稍后', badge: passing('关闭中'), glow: 'out' },
};

/** Work is under way that ends by itself. */
export const isAtWork = (button: ConnectState): boolean => button !== 'disconnected' && button !== 'connected';

/** The first look at the engine holds the button, also over a tunnel that is shown as up already. */
export const isWaiting = ({ isInitialSyncing, line }: VeltraneHomeProps): boolean =>
  isInitialSyncing && !isAtWork(lineLooks[line].button);

export const pillTexts: Record<ConnectState, string> = {
  disconnected: '点击连接',
  connecting: '连接中',
  connected: '断开连接',
  restoring: '断开连接',
  disconnecting: '关闭中',
};

export interface Subtitle {
  text: string;
  testID: string;
  tone: 'quiet' | 'link' | 'danger';
}

const plain = (text: string): Subtitle => ({ text, testID: 'keloHome.subtitle', tone: 'quiet' });

/** While the app makes sure of a tunnel after a return, the text follows `shownPhase`, which dips out and in. */
export function subtitleOf(props: VeltraneHomeProps, shownPhase: WarmResumePhase): Subtitle {
  const { line, pendingSyncHint, blockedHint } = props;
  const isResuming = (line === 'checking' || line === 'restoring') && shownPhase !== 'idle' && shownPhase !== 'hold';
  if (isResuming) return plain(warmResumeText(shownPhase));
  if (line !== 'down') return plain(lineLooks[line].subtitle);
  if (pendingSyncHint) {
    const tone = pendingSyncHint.onAction ? 'link' : 'quiet';
    return { text: pendingSyncHint.text, testID: 'keloHome.pendingSyncHint', tone };
  }
  if (blockedHint) return { text: blockedHint, testID: 'keloHome.blockedHint', tone: 'danger' };
  return plain(lineLooks.down.subtitle);
}

export function glowOf({ line, isNetworkOffline, isInitialSyncing, periodQuota }: VeltraneHomeProps): Glow {
  const isIdle = line === 'down' && (isInitialSyncing || periodQuota?.exhausted === true);
  return isNetworkOffline || isIdle ? 'out' : lineLooks[line].glow;
}
