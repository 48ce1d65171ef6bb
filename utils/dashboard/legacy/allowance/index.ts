import { stopAll, type Stop } from '@/utils/common/timers';
import type { DashboardContext } from '../../context';
import { followQuota } from './countdown';
import { followTier } from './tier';

export { allowanceTexts } from './texts';

/** The first heartbeat goes out with the open, so this listens from that very moment: a watcher comes a turn later. */
function followEachConnection(context: DashboardContext): Stop {
  const { store } = context;
  let stopQuota: Stop | null = null;

  function end(): void {
    const stop = stopQuota;
    stopQuota = null;
    stop?.();
  }

  function follow(): void {
    if (store.get().isVpnConnected) stopQuota ??= followQuota(context);
    else end();
  }

  follow();
  return stopAll(store.subscribe(follow), end);
}

/** What a user of a brand without member sign-in may use: his tier, and the traffic and time that he has left. */
export const allowanceStory = (context: DashboardContext) => ({
  start: (): Stop => stopAll(followEachConnection(context), followTier(context)),
});
