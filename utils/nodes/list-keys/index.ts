export {
  forceInvalidateNodeCache,
  MANIFEST_VERSION_KEY,
  migrateLegacyNodeCache,
  NODE_CACHE_KEY,
  nodeCacheKeyForUser,
  reconcileManifestSchemaVersion,
} from './node-cache';
