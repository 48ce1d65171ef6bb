export { currentBrand, currentEnv } from './brand';
export { configuredApiHostNames, readNativeRuntimeConfig, runtimeRecord, type NativeRuntimeConfig } from './config';
export { apiRoutes, ROUTE_KEYS, versionCheckPath, type RouteKey } from './routes';
