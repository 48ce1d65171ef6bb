/*
 * Runs the cache functions against the in-memory store of the test platform, where `stored` holds
 * the entries and `failing` names the operations that must fail. Both are shared by the tests, so
 * they are reset and seeded with one list per cache key before each one. The expectations then
 * look at the returned result and at what is left in the store.
 */
import { failing, stored } from '@/tests/platform/key-value';
import {
  forceInvalidateNodeCache,
  migrateLegacyNodeCache,
  nodeCacheKeyForUser,
  reconcileManifestSchemaVersion,
} from '.';

const VERSION = 'cachedManifestSchemaVersion';
const MIGRATED = 'cached_ip_list:legacy_cleared_v1';
const CACHES = ['cached_ip_list', 'cached_ip_list:anonymous', 'cached_ip_list:user:7', 'cached_ip_list:user:42'];

beforeEach(() => {
  failing.clear();
  stored.clear();
  CACHES.forEach((key) => stored.set(key, '[]'));
});

// The id must already be a positive number: even the text "42" falls back to the anonymous key.
it.each([[42, 'cached_ip_list:user:42'], ...[0, -1, '42', null, Number.NaN].map((id) => [id, 'cached_ip_list:anonymous'])])(
  'names the cache of user %p',
  (id, key) => expect(nodeCacheKeyForUser(id)).toBe(key),
);

it('drops every cached list when the schema changes, but not when it is seen first', async () => {
  // The marker shares the prefix "cached_ip_list:" with the caches but must outlive the purge.
  stored.set(MIGRATED, '1');
  expect(await reconcileManifestSchemaVersion('  ')).toMatchObject({ cachedVersion: null, firstSeed: false });
  expect(await reconcileManifestSchemaVersion(' 3 ')).toMatchObject({ serverVersion: '3', firstSeed: true });
  expect(await reconcileManifestSchemaVersion('3')).toMatchObject({ cachedVersion: '3', invalidated: false });
  // Four lists, the marker and the version just seeded: a first version is stored without dropping
  // a list.
  expect(stored.size).toBe(CACHES.length + 2);
  expect(await reconcileManifestSchemaVersion('4')).toMatchObject({ cachedVersion: '3', invalidated: true });
  expect(Object.fromEntries(stored)).toEqual({ [MIGRATED]: '1', [VERSION]: '4' });
});

it('drops one user or all, and says when the store failed', async () => {
  expect(await forceInvalidateNodeCache(7)).toBe(true);
  expect([...stored.keys()]).toEqual(CACHES.filter((key) => !key.endsWith(':7')));
  // Dropping all lists first reads the keys and then removes them, so a failure in either step
  // must give false.
  for (const operation of ['keys', 'removeMany'] as const) {
    failing.add(operation);
    expect(await forceInvalidateNodeCache()).toBe(false);
    failing.clear();
  }
  expect(await forceInvalidateNodeCache()).toBe(true);
  expect(stored.size).toBe(0);
});

it('drops the shared cache once', async () => {
  expect(await migrateLegacyNodeCache()).toEqual({ cleared: true, alreadyMigrated: false });
  expect(stored.has('cached_ip_list')).toBe(false);
  expect(await migrateLegacyNodeCache()).toEqual({ cleared: false, alreadyMigrated: true });
});
