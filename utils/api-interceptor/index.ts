export { tryRefreshToken } from '@/utils/credentials/token-refresh';
export { apiFetch, effectiveRetryCap, type ApiRequest } from './api-fetch';
export { ApiError, HttpStatusError } from './errors';
export { getLastManifestSchemaVersion } from './manifest-version';
