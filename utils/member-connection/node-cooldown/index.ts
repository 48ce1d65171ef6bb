export { MEMBER_NODE_COOLDOWN_DENIED_FLOOR } from '@/settings/node-cooldown';
export {
  clearMemberNodeCooldownForLogout,
  clearMemberNodeCooldownObserver,
  coolUnhealedMemberNode,
  filterCooledMemberNodes,
  getCooledMemberNodeIds,
  hydrateMemberNodeCooldown,
  NODE_DEGRADED_KEYWORD,
  recordMemberNodeDenied,
  resetMemberNodeCooldown,
  setMemberNodeCooldownObserver,
  smartPickCandidates,
  type NodeDenialReport,
} from './cooldown';
export { MEMBER_NODE_COOLDOWN_MS, memberNodeCooldownStorageKey } from './stored';
