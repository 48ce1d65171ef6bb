import { stopAll } from '@/utils/common/timers';
import type { DashboardContext } from '../context';
import { createAutoRecover } from './auto-recover';
import { followNetworkChanges } from './network-changes';

/** Carries the tunnel over a change of network, and brings a lost connection back. */
export const recoverStory = (context: DashboardContext) => {
  const { start, ...autoRecover } = createAutoRecover(context);
  const { followOwedChange, start: followNetwork } = followNetworkChanges(context);
  return { ...autoRecover, followOwedChange, start: () => stopAll(followNetwork(), start()) };
};
