export {
  compactConnectionModeFields,
  fnv1a32,
  LIVE_SUFFIX_MAX,
  normalizeLiveSuffixes,
  parseRoutingMode,
  resolveSessionRoutingMode,
  ROUTING_MODE_DEFAULT,
  type ConnectionModeRequest,
  type RoutingMode,
} from './rules';
export {
  getConnectionModeSnapshot,
  getPreferredRoutingModeSync,
  hydratePreferredRoutingMode,
  markEffectiveRoutingMode,
  probeModeFields,
  setPreferredRoutingMode,
  type ConnectionModeSnapshot,
  type RoutingModeSource,
} from './store';
