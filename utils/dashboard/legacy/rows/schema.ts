import { getLastManifestSchemaVersion } from '@/utils/api-interceptor';
import { logApp } from '@/utils/logger';
import { reconcileManifestSchemaVersion } from '@/utils/nodes/list-keys';

const DATED = /^\d{4}-\d{2}-\d{2}/;

/** Drops all kept rows when the backend has changed their form. It comes before a write, which it would undo. */
export async function reconcileAfterLoad(): Promise<void> {
  const result = await reconcileManifestSchemaVersion(getLastManifestSchemaVersion());
  const { serverVersion, cachedVersion, invalidated, firstSeed } = result;
  if (!serverVersion) return;
  const matchesExpectedPattern = DATED.test(serverVersion);
  const facts = { serverVersion, matchesExpectedPattern };
  if (invalidated) {
    const change = { cachedVersion, ...facts, transition: 'cached_to_server' };
    logApp('warn', '[ManifestSchema] P2-3 invalidated — cache cleared', change);
  } else if (firstSeed) {
    logApp('info', '[ManifestSchema] P2-3 firstSeed', facts);
  } else if (cachedVersion === serverVersion) {
    logApp('info', '[ManifestSchema] P2-3 unchanged_ok', { ...facts, cachedVersion });
  } else {
    // The store has failed on the way.
    logApp('warn', '[ManifestSchema] reconcile 失敗', { serverVersion, cachedVersion });
  }
  if (matchesExpectedPattern) return;
  const expectation = { serverVersion, expectedPattern: 'YYYY-MM-DD...' };
  logApp('warn', '[ManifestSchema] P2-3 serverVersion 不符 YYYY-MM-DD prefix pattern', expectation);
}

/** The same inside a connect, which notes a change only. */
export async function reconcileBeforeConnect(): Promise<void> {
  const { serverVersion, cachedVersion, invalidated } = await reconcileManifestSchemaVersion(
    getLastManifestSchemaVersion(),
  );
  if (!invalidated) return;
  logApp('warn', '連線前 manifestSchemaVersion 變動,已清除節點列表 cache', { cachedVersion, serverVersion });
}
