import { showToast } from '@/utils/notices/toast';
import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from './context';

const FOUND_DOWN_TOAST = '连接中断，请手动重连';

/** Tells the member once why he has no tunnel any more: as soon as he looks at the app, whatever screen is in front. */
export function createLossNotice({ store, held, events }: Pick<DashboardContext, 'store' | 'held' | 'events'>) {
  let untold: string | null = null;
  /** A close has failed, and the tunnel's end is what was wanted. */
  let isWantedDown = false;

  function tell(): void {
    if (!held.hasScreen || held.appStateNow !== 'active') return;
    // He may have connected again meanwhile.
    if (untold && !store.get().isVpnConnected) showToast(untold, 'error');
    untold = null;
  }

  events.on('closeFailed', () => void (isWantedDown = true));
  events.on('opened', () => void (isWantedDown = false));
  events.on('closed', ({ reason, isTerminal }) => {
    // Every other end has words of its own.
    if (reason !== 'found_down' || !isTerminal || isWantedDown || hasTerminalCloseSinceLastOpen()) return;
    untold = FOUND_DOWN_TOAST;
    tell();
  });
  events.on('appState', tell);
  events.on('shown', tell);

  return {
    /** It was said while no screen was there. */
    keep: (text: string): void => void (untold = text),
  };
}
