import { keyValue } from '@/platform/key-value';
import { asFiniteNumber, asTrimmedText } from '@/utils/common/check';

/** The cache that all users of a phone once shared; it is only ever removed. */
export const NODE_CACHE_KEY = 'cached_ip_list';
export const MANIFEST_VERSION_KEY = 'cachedManifestSchemaVersion';
const USER_PREFIX = `${NODE_CACHE_KEY}:user:`;
const ANONYMOUS_KEY = `${NODE_CACHE_KEY}:anonymous`;
const MIGRATED_KEY = `${NODE_CACHE_KEY}:legacy_cleared_v1`;

interface ManifestReconcileResult {
  serverVersion: string | null | undefined;
  cachedVersion: string | null;
  invalidated: boolean;
  firstSeed: boolean;
}

interface NodeCacheMigration {
  cleared: boolean;
  alreadyMigrated: boolean;
}

function keyOfUser(userId: unknown): string | null {
  const id = asFiniteNumber(userId);
  return id !== null && id > 0 ? `${USER_PREFIX}${id}` : null;
}

/** The key of one user's cached node list. */
export function nodeCacheKeyForUser(userId: unknown): string {
  return keyOfUser(userId) ?? ANONYMOUS_KEY;
}

async function nodeCacheKeys(): Promise<string[]> {
  const fixed = [NODE_CACHE_KEY, ANONYMOUS_KEY];
  return (await keyValue.keys()).filter((key) => fixed.includes(key) || key.startsWith(USER_PREFIX));
}

async function removeNodeCaches(): Promise<void> {
  const keys = await nodeCacheKeys();
  if (keys.length > 0) await keyValue.removeMany(keys);
}

/** Drops every cached node list when the backend has changed the form of its nodes. */
export async function reconcileManifestSchemaVersion(
  serverVersion: string | null | undefined,
): Promise<ManifestReconcileResult> {
  const result: ManifestReconcileResult = { serverVersion, cachedVersion: null, invalidated: false, firstSeed: false };
  const version = asTrimmedText(serverVersion);
  if (version === null) return result;
  result.serverVersion = version;
  try {
    result.cachedVersion = await keyValue.get(MANIFEST_VERSION_KEY);
    if (result.cachedVersion === version) return result;
    if (result.cachedVersion) await removeNodeCaches();
    await keyValue.set(MANIFEST_VERSION_KEY, version);
    result.invalidated = Boolean(result.cachedVersion);
    result.firstSeed = !result.cachedVersion;
  } catch {
    // The caches are for display only: the result tells how far it went.
  }
  return result;
}

/** Drops one user's cached node list, or all of them without a user. False when the store failed. */
export async function forceInvalidateNodeCache(userId?: unknown): Promise<boolean> {
  const key = keyOfUser(userId);
  try {
    await (key ? keyValue.remove(key) : removeNodeCaches());
    return true;
  } catch {
    return false;
  }
}

/** Drops the cache that users once shared, once per installation. */
export async function migrateLegacyNodeCache(): Promise<NodeCacheMigration> {
  try {
    if (await keyValue.get(MIGRATED_KEY)) return { cleared: false, alreadyMigrated: true };
    const cleared = (await keyValue.get(NODE_CACHE_KEY)) !== null;
    if (cleared) await keyValue.remove(NODE_CACHE_KEY);
    await keyValue.set(MIGRATED_KEY, String(Date.now()));
    return { cleared, alreadyMigrated: false };
  } catch {
    return { cleared: false, alreadyMigrated: false };
  }
}
