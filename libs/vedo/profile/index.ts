export {
  buildCompactNativeNodeRequest,
  buildCompactNativeNodeRequest as buildAndroidNativeNodeRequest,
  joinsVideoRouteExperiment,
  type NativeNodeEnvelope,
  type NodeRequestInput,
} from './envelope';
export {
  buildIsolatedDiagnosticConfig,
  listAvailableDiagnosticProtocols,
  resolveBaseConfigToConfigObject,
} from './isolated-test';
export { buildNodeProfile, buildVlessPoolProfile, requestNativeProfile } from './request';
export { SrsEmbeddedPrepareError, warmSrsCacheDir } from './srs';
