export { getAppSessionId, nextPlaybackAttemptId } from './ids';
export { buildVersionMarkerPayload, emitVersionMarker } from './version-marker';
