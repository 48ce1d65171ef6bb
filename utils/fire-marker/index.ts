export {
  getA1EscapeSessionMax,
  recordA1EscapeObservation,
  resetA1EscapeSessionMax,
  type A1EscapeSessionMax,
} from './escape';
export { fireMarker, getAllFireMarkerCounts, getFireMarkerCount } from './fire';
export { getConnectionLane, setConnectionLane } from './lane';
export { receiveNativeFireMarker } from './native-intake';
export {
  getLastA1DomainResolverSnapshot,
  getLastGoogleEgressPoolBuildSnapshot,
  resetA1DomainResolverCache,
  type A1DomainResolverSnapshot,
  type GoogleEgressPoolBuildSnapshot,
} from './native-payloads';
export { NATIVE_FIRE_MARKER_TAGS, NATIVE_FIRE_MARKER_TAGS_ARRAY } from './native-tags';
export { assertFireMarkerFired, SHIP_CRITICAL_TAGS } from './ship-critical';
