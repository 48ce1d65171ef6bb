import { keyValue } from '@/platform/key-value';
import { ALWAYS_ON_VPN_GUIDE_SHOWN_KEY, isAggressiveOemBrand } from '@/utils/always-on-guide';
import { errorMessage } from '@/utils/common/check';
import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import type { DashboardContext } from '../context';

const DELAY_MS = 2_000;

/** On a phone that kills apps the guide opens by itself, unless it has been seen. */
export function offerAlwaysOnGuide({ clock, events, inputs }: DashboardContext): Stop {
  async function offer(): Promise<void> {
    try {
      const shownAt = await keyValue.get(ALWAYS_ON_VPN_GUIDE_SHOWN_KEY);
      if (!shownAt && isAggressiveOemBrand()) inputs.get().router.push('/(app)/always-on-vpn-guide');
    } catch (error) {
      logApp('warn', 'always-on-vpn-guide first-launch trigger 失敗', { error: errorMessage(error) });
    }
  }

  const timer = createTimerSlot(clock);
  return stopAll(
    events.on('shown', () => timer.set(DELAY_MS, () => void offer())),
    events.on('hidden', timer.clear),
    timer.clear,
  );
}
