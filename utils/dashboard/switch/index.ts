import { stopAll } from '@/utils/common/timers';
import type { Story } from '../context';
import { escalationSwitch } from './escalation';
import { createSwitchRequests } from './request';
import { followRoutingMode } from './routing-mode';
import { selectTaps } from './taps';

/** The member's choice of node and routing mode, and the move of a running tunnel to them. */
export const switchStory: Story<'switch'> = (context) => {
  const requests = createSwitchRequests(context);
  return {
    ...selectTaps(context, requests),
    escalationSwitch: (reason, emitCount) => escalationSwitch(context, requests, { reason, emitCount }),
    isSwitchRequested: requests.isWaiting,
    start: () => stopAll(followRoutingMode(context), requests.cancel),
  };
};
