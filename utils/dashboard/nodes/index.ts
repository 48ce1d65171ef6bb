import { stopAll } from '@/utils/common/timers';
import type { DashboardContext } from '../context';
import { createNodeList } from './node-list';
import { followNodeChanges } from './node-sync';
import { createSmartPick } from './smart-pick';

/** The nodes: their list, and the choice among a member's. */
export const nodesStory = (context: DashboardContext) => {
  const list = createNodeList(context);
  return {
    ...list,
    ensureMemberSmartPickId: createSmartPick(context),
    start: () => stopAll(list.start(), followNodeChanges(context)),
  };
};
