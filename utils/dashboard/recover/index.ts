import { stopAll } from '@/utils/common/timers';
import type { DashboardContext } from '../context';
import { createAutoRecover } from './auto-recover';
import { followNetworkChanges } from './network-changes';

/** Carries the tunnel over a change of network, and brings it back once the network returns if that failed. */
export const recoverStory = (context: DashboardContext) => {
  const { memberAutoRecover, start } = createAutoRecover(context);
  return {
    cancelAutoRecover: memberAutoRecover.cancel,
    noteRoundIssued: memberAutoRecover.noteRoundIssued,
    start: () => stopAll(followNetworkChanges(context, memberAutoRecover), start()),
  };
};
