export {
  expectedExitIpsForNode,
  expectedExitIpsFromConfig,
  expectedExitIpsFromProtocolProofs,
  normalizeExpectedExitIps,
  parseRotationPolicy,
  showsCnTreatment,
  softValidationSkipForNode,
  type RotationPolicy,
} from './config';
export { buildNodeCacheScopeKey, fetchLiveIpList, resolveNodeCacheUserId } from './live-list';
export {
  isConnectableNode,
  MERGED_VLESS_ID,
  pickLowestLatencyRegionId,
  pickRegionId,
  type IpListNode,
} from './rows';
export { listLatencyMap, visibleNodes, type MergedVlessNode } from './visible';
