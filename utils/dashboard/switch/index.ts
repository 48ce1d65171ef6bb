import { stopAll } from '@/utils/common/timers';
import type { DashboardContext } from '../context';
import { escalationSwitch } from './escalation';
import { createSwitchRequests } from './request';
import { followRoutingMode } from './routing-mode';
import { selectTaps } from './taps';

/** The member's choice of node and routing mode, and the move of a running tunnel to them. */
export const switchStory = (context: DashboardContext) => {
  const requests = createSwitchRequests(context);
  return {
    ...selectTaps(context, requests),
    escalationSwitch: (reason: string, emitCount: number): boolean => escalationSwitch(context, requests, { reason, emitCount }),
    /** A switch waits for further taps, or for its turn. */
    isSwitchRequested: requests.isWaiting,
    start: () => stopAll(followRoutingMode(context), requests.cancel),
  };
};
