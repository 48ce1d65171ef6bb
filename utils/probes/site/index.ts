export { classCountsTowardBanList, classifyProbeBody, classShouldEmitChallengeEvent } from './body-class';
export { classifyBodyMarker, type BodyMarkerClass } from './body-marker';
export type { ProbeBodyClass } from './body-signs';
export { classifyFetchFailMode, type FetchFailMode } from './fail-mode';
export { probeSite } from './probe-site';
export {
  C3_HEADER_ALLOWLIST,
  C3_PII_PARAM_GUARDS,
  decodeBodyTextForClassification,
  encodeBodySampleBase64,
  filterResponseHeadersForC3,
  shouldSuppressBodySampleForPii,
} from './response-sample';
