import { currentBrand } from '@/utils/backend/runtime-config';
import { stopAll, type Stop } from '@/utils/common/timers';
import { memberAccountOf } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import { buildMemberProfile } from '@/utils/member-connection/connect';
import { hydrateMemberNodeCooldown } from '@/utils/member-connection/node-cooldown';
import { handleStartMember } from './connect/member-connect';
import type { AutoRecoverRound } from './connect/round';
import type { DashboardContext } from './context';
import { adoptTunnels } from './follow/adopt';
import { createCatalogue } from './nodes/catalogue';
import { recall } from './recall';
import type { Run } from './rebuild/rebuild';
import { sessionRoutingMode, testedNodeId } from './state';
import { createPlace } from './ticket/place';
import type { LaneView } from './view/lane-view';
import { memberView } from './view/member-view';

/** What each kind of brand does in its own way: those whose users sign in as members, and the others. */
export interface Lane {
  name: 'member' | 'legacy';
  /** Brings a tunnel up, or tells the user why not. Never rejects. */
  connect(run: Run, round: AutoRecoverRound | undefined, lostNodeId: number | null): Promise<void>;
  /** Answers whether a fresh list came. Never rejects. */
  loadNodes(): Promise<boolean>;
  /** The profile from which the protocol test cuts its tunnels. Each call asks the service for a ticket. */
  buildBaseConfig(): Promise<string>;
  view: LaneView;
  start(): Stop;
}

async function recallCooldowns(): Promise<void> {
  const accountId = memberAccountOf(await tokenManager.getMemberToken());
  await hydrateMemberNodeCooldown({ brandId: currentBrand(), accountId });
}

export function memberLane(context: DashboardContext): Lane {
  const catalogue = createCatalogue(context);
  const place = createPlace(context);
  return {
    name: 'member',
    connect: (run, round, lostNodeId) => handleStartMember(context, run, round, lostNodeId),
    loadNodes: catalogue.load,
    view: memberView,

    async buildBaseConfig() {
      const state = context.store.get();
      const target = { nodeId: testedNodeId(state), intent: 'diagnostic' } as const;
      const built = await buildMemberProfile(target, { noWait: true }, sessionRoutingMode(state));
      // Its ticket may get no tunnel at all; a running test gives it back when it ends.
      void place.giveBack('diagnostic');
      return built.profile;
    },

    start() {
      recall('cooldowns', recallCooldowns);
      return stopAll(catalogue.start(), place.start(), adoptTunnels(context));
    },
  };
}
