import { stopAll, type Stop } from '@/utils/common/timers';
import type { DashboardContext } from '../context';
import { escalationSwitch } from './escalation';
import { createSwitchRequests, type SwitchRequests } from './request';
import { followRoutingMode } from './routing-mode';
import { selectTaps } from './taps';

/** A connect goes to the node that was chosen when it began. One that the member picks meanwhile comes after it. */
function followLatePick({ store, events }: DashboardContext, requests: SwitchRequests): Stop {
  let { choice: openedWith } = store.get();
  return stopAll(
    events.on('rebuildBegan', () => void (openedWith = store.get().choice)),
    events.on('rebuildEnded', ({ road, isKept }) => {
      const { choice, memberConnectedNodeId } = store.get();
      const { nodeId, by } = choice;
      if (road !== 'first_connect' || !isKept || choice === openedWith) return;
      if (nodeId === null || nodeId === memberConnectedNodeId) return;
      const intent = by === 'member' ? 'manual' : 'quick';
      requests.handleMemberSwitchNode({ nodeId, intent, isByMember: true }, openedWith);
    }),
  );
}

/** The member's choice of node and routing mode, and the move of a running tunnel to them. */
export const switchStory = (context: DashboardContext) => {
  const requests = createSwitchRequests(context);
  return {
    ...selectTaps(context, requests),
    escalationSwitch: (reason: string, emitCount: number): boolean => escalationSwitch(context, requests, { reason, emitCount }),
    /** A switch waits for further taps, or for its turn. */
    isSwitchRequested: requests.isWaiting,
    start: () => stopAll(followRoutingMode(context), followLatePick(context, requests), requests.start()),
  };
};
