import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { CONCURRENT_LIMIT_TOAST } from '@/utils/member-api';
import type { DashboardContext } from '../context';

/** Tells the member of a refused ticket. What the app asked for by itself is told only once in a session. */
export function createRefusalToasts({ inputs, events }: DashboardContext) {
  let concurrentLimitToastShown = false;

  function forget(): void {
    concurrentLimitToastShown = false;
  }

  return {
    noteMemberConcurrentLimit(path: 'connect' | 'switch' | 'refresh'): void {
      const isShown = path !== 'refresh' || !concurrentLimitToastShown;
      concurrentLimitToastShown = true;
      logApp('warn', `[VPN635] concurrent_limit path=${path} action=stop_retry toast=${isShown ? 1 : 0}`);
      if (isShown) inputs.get().showToast(CONCURRENT_LIMIT_TOAST, 'error');
    },

    start: (): Stop => stopAll(events.on('connectBegan', forget), events.on('closed', forget)),
  };
}
