import { currentBrand } from '@/utils/backend/runtime-config';
import { stopAll } from '@/utils/common/timers';
import { memberAccountOf } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import { hydrateMemberNodeCooldown } from '@/utils/member-connection/node-cooldown';
import type { DashboardContext } from '../context';
import { recall } from '../recall';
import { createNodeList } from './node-list';
import { followNodeChanges } from './node-sync';
import { createSmartPick } from './smart-pick';

async function recallCooldowns(): Promise<void> {
  const accountId = memberAccountOf(await tokenManager.getMemberToken());
  await hydrateMemberNodeCooldown({ brandId: currentBrand(), accountId });
}

/** The member's nodes: their list, and the choice among them. */
export const nodesStory = (context: DashboardContext) => {
  const list = createNodeList(context);
  return {
    ...list,
    ensureMemberSmartPickId: createSmartPick(context),
    start() {
      if (context.isMemberLane) recall('cooldowns', recallCooldowns);
      return stopAll(list.start(), followNodeChanges(context));
    },
  };
};
