import { stopAll, type Stop } from '@/utils/common/timers';
import { during } from '@/utils/screen';
import type { DashboardContext } from '../../context';
import { whileConnected } from '../../state';
import { followQuota } from './countdown';
import { followTier } from './tier';

export { allowanceTexts } from './texts';

/** What a user of a brand without member sign-in may use: his tier, and the traffic and time that he has left. */
export const allowanceStory = (context: DashboardContext) => ({
  start: (): Stop =>
    stopAll(
      during(context.store, whileConnected, () => followQuota(context)),
      followTier(context),
    ),
});
