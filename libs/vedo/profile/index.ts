export {
  buildCompactNativeNodeRequest,
  buildCompactNativeNodeRequest as buildAndroidNativeNodeRequest,
  type NativeNodeEnvelope,
  type NodeRequestInput,
} from './envelope';
export {
  buildIsolatedDiagnosticConfig,
  listAvailableDiagnosticProtocols,
  resolveBaseConfigToConfigObject,
} from './isolated-test';
export { buildNodeProfile, buildVlessPoolProfile, requestNativeProfile } from './request';
export {
  getDnsFinalLegOverride,
  getVlessFbGoogleVideoRouteExperimentFlag,
  isGoogleEgressRouteSuppressed,
  setDnsFinalLegOverride,
  setGoogleEgressRouteSuppressed,
  setVlessFbGoogleVideoRouteExperimentFlag,
} from './shared-flags';
export { SrsEmbeddedPrepareError, warmSrsCacheDir } from './srs';
