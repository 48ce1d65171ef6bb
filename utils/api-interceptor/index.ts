export { tryRefreshToken } from '@/utils/token-refresh';
export { apiFetch, effectiveRetryCap, type ApiRequest } from './api-fetch';
export { ApiError, HttpStatusError } from './errors';
export { getLastManifestSchemaVersion } from './manifest-version';
