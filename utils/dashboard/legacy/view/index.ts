export { formatRelativeTime, getPlatformIcon } from './devices';
export {
  classifyNodeGroup,
  flattenGroupedNodes,
  getNodeSortLabel,
  groupAndSortNodes,
  groupAndSortNodesWithFlat,
  NODE_GROUP_LABEL,
  NODE_GROUP_ORDER,
  type NodeGroup,
  type NodeGroupSection,
} from './groups';
export { countLogoTaps } from './logo-taps';
export { getConnectingPhaseText, protectionOf, statusLabel, type Protection } from './status';
export { trimUpgradeEntry, upgradeEntryError, type UpgradeEntry } from './upgrade-entry';
export { vendorRejectBannerBody, vendorRejectBannerTitle } from './vendor-reject';
export { legacyView } from './view';
export type * from './view-model';
export type { DashboardVisibleLabel } from '../../view/visible-label';
