export { buildConnModeHeaderLine, formatConnModeHeaderLine } from './header-line';
export { getLivestreamReachSites, setLivestreamReachSitesOverride } from './lists';
export {
  fetchAndApplyContentReachConfig,
  hydrateLivestreamReachSites,
  resetContentReachConfigApplied,
} from './remote';
export { mergeFiveSites, withFiveSiteProbeSites, type ReachSite } from './sites';
export {
  commitLivestreamSessionSnapshot,
  getFiveSiteProbeSites,
  getLivestreamHeaderSnapshot,
  getLivestreamRoutingSnapshot,
  takeLivestreamSnapshotForProfile,
  type LivestreamRoutingSnapshot,
} from './snapshot';
