export {
  forceInvalidateNodeCache,
  MANIFEST_VERSION_KEY,
  migrateLegacyNodeCache,
  NODE_CACHE_KEY,
  nodeCacheKeyForUser,
  reconcileManifestSchemaVersion,
  type ManifestReconcileResult,
  type NodeCacheMigration,
} from './node-cache';
