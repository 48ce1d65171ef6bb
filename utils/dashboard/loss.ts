import { showToast } from '@/utils/notices/toast';
import { readTunnelAlive } from '@/utils/tunnel/alive';
import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from './context';

const FOUND_DOWN_TOAST = '连接中断，请手动重连';

/** Tells the member once why he has no tunnel any more: as soon as he looks at the app, whatever screen is in front. */
export function createLossNotice({ store, held, clock, events }: Pick<DashboardContext, 'store' | 'held' | 'clock' | 'events'>) {
  let untold: string | null = null;
  /** A close has failed, and the tunnel's end is what was wanted. */
  let isWantedDown = false;

  async function tell(): Promise<void> {
    const text = untold;
    if (!text || !held.hasScreen || held.appStateNow !== 'active') return;
    untold = null;
    // He may have connected again meanwhile, or the system has started the tunnel anew.
    if (!store.get().isVpnConnected && !(await readTunnelAlive(clock))?.isRunning) showToast(text, 'error');
  }

  events.on('closeFailed', () => void (isWantedDown = true));
  events.on('opened', () => void (isWantedDown = false));
  events.on('closed', ({ reason, isTerminal }) => {
    // Every other end has words of its own.
    if (reason !== 'found_down' || !isTerminal || isWantedDown || hasTerminalCloseSinceLastOpen()) return;
    untold = FOUND_DOWN_TOAST;
    void tell();
  });
  events.on('appState', () => void tell());
  events.on('shown', () => void tell());

  return {
    /** It was said while no screen was there. */
    keep: (text: string): void => void (untold = text),
  };
}
