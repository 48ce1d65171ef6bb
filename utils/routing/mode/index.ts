export {
  CONNECTION_MODE_TITLE,
  displayedRoutingMode,
  MODE_BUSY_TOAST,
  MODE_NEXT_CONNECT_HINT,
  MODE_SWITCH_FAILED_DISCONNECTED,
  MODE_SWITCH_FAILED_RESTORED,
  MODE_SWITCHING_TOAST,
  ROUTING_MODE_COPY,
} from './copy';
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
