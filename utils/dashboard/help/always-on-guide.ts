/*
 * Polls every two seconds, from a focus event until blur or teardown, for a moment when the home
 * page is in front. A tick that finds it covered sets the timer again; the first that finds it
 * free makes the single attempt.
 */
import { keyValue } from '@/platform/key-value';
import { ALWAYS_ON_VPN_GUIDE_SHOWN_KEY, isAggressiveOemBrand } from '@/utils/always-on-guide';
import { errorMessage } from '@/utils/common/check';
import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { isDialogOpen } from '@/utils/screen';
import type { DashboardContext } from '../context';

const DELAY_MS = 2_000;

/** On a phone that kills apps the guide opens by itself, unless it has been seen. It waits until it interrupts nothing. */
export function offerAlwaysOnGuide({ store, held, clock, events, inputs }: DashboardContext): Stop {
  const timer = createTimerSlot(clock);
  let isOffered = false;

  function isHomeInFront(): boolean {
    const { page, overlay } = store.get();
    return held.appStateNow === 'active' && page === 'home' && overlay === null && !isDialogOpen();
  }

  async function offer(): Promise<void> {
    if (!isHomeInFront()) return wait();
    // Set before the storage read, so that a focus during the read starts no second attempt. It
    // stays set after a failed read or on another brand, which means no retry until
    // offerAlwaysOnGuide is called anew.
    isOffered = true;
    try {
      const shownAt = await keyValue.get(ALWAYS_ON_VPN_GUIDE_SHOWN_KEY);
      if (!shownAt && isAggressiveOemBrand()) inputs.get().router.push('/(app)/always-on-vpn-guide');
    } catch (error) {
      logApp('warn', 'always-on-vpn-guide first-launch trigger 失敗', { error: errorMessage(error) });
    }
  }

  function wait(): void {
    if (!isOffered) timer.set(DELAY_MS, () => void offer());
  }

  return stopAll(events.on('focus', wait), events.on('blur', timer.clear), timer.clear);
}
