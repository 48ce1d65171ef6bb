export {
  cnTreatmentBanner,
  expectedExitIpsForNode,
  expectedExitIpsFromConfig,
  expectedExitIpsFromProtocolProofs,
  normalizeExpectedExitIps,
  parseRotationPolicy,
  softValidationSkipForNode,
  type RotationPolicy,
} from './config';
export { isAccountMissingError, isVpnDataPlaneFailure } from './failures';
export { buildNodeCacheScopeKey, fetchLiveIpList, resolveNodeCacheUserId } from './live-list';
export { readIpList } from './read';
export {
  isConnectableNode,
  isVless,
  MERGED_VLESS_ID,
  MERGED_VLESS_NAME,
  pickLowestLatencyRegionId,
  pickRegionId,
  type IpListNode,
} from './rows';
export { markedNodes, type RowSelection } from './selection';
export {
  aclAllowVless,
  listLatencyMap,
  noteHiddenVlessRows,
  rowOf,
  visibleNodes,
  type MergedVlessNode,
  type VisibleNode,
} from './visible';
