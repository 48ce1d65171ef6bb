/*
 * Keeps one stripped node list per user in the key-value store, together with its time and the
 * manifest version it came with. Writing reduces the rows to what can be shown; reading checks
 * scope, age and version before it hands them out. Storage failures are logged and end as no list,
 * so callers need no handling of their own.
 */
import { keyValue } from '@/platform/key-value';
import { getLastManifestSchemaVersion } from '@/utils/api-interceptor';
import { cacheDnsTxtDiscoveryPolicies } from '@/utils/backend/dns-discovery';
import { asFiniteNumber, asRecord, asTrimmedText, errorMessage, parseJson } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { MANIFEST_VERSION_KEY, NODE_CACHE_KEY, nodeCacheKeyForUser } from '@/utils/nodes/list-keys';
import { getPublicNodeDisplayName, getPublicNodeRegionName } from '@/utils/nodes/public-name';
import { readIpList, type IpListNode } from '@/utils/nodes/rows';
import type { ListOwner } from './owner';

const HOUR_MS = 3_600_000;
const TTL_HOURS = 1;
const WARNING_HOURS = 0.5;
const ref = 'log573-p0-2';

/**
 * `publicOnly` is written as true and demanded on reading, so a record without that mark is
 * ignored.
 */
interface CachedIpList {
  data: IpListNode[];
  scopeKey: string;
  publicOnly: true;
  ts: number;
  cachedManifestSchemaVersion: string | null;
}

/** What may lie on the phone of a row: enough to show it, and nothing to reach it by. */
function toPublicCachedNode(row: IpListNode): IpListNode {
  const { id, createdAt, updatedAt, nodeType } = row;
  const name = getPublicNodeDisplayName(row);
  const names = { name, displayName: name, publicName: name, region: getPublicNodeRegionName(row) ?? '' };
  // The fields are listed one by one rather than spread from the row, so a new field of the node
  // type is not stored until it is named here.
  return { id, createdAt, updatedAt, nodeType, ip: '', port: 0, config: '', ...names };
}

/**
 * Returns null so that it can serve as a catch handler whose result means no record.
 */
function noteStoreFailure(error: unknown): null {
  logApp('warn', '[NodeCache] store failed', { error: errorMessage(error) });
  return null;
}

async function readRecord(key: string, scopeKey: string): Promise<CachedIpList | null> {
  const record = asRecord(parseJson((await keyValue.get(key)) ?? ''));
  // The key is made from the user alone, so the scope has to be compared here.
  if (record?.['publicOnly'] !== true || record['scopeKey'] !== scopeKey) return null;
  const ts = asFiniteNumber(record['ts']);
  // Strips the rows once more, so anything extra in a stored record does not get past this point.
  const data = readIpList(record['data']).map(toPublicCachedNode);
  if (ts === null || data.length === 0) return null;
  const cachedManifestSchemaVersion = asTrimmedText(record['cachedManifestSchemaVersion']);
  return { data, scopeKey, publicOnly: true, ts, cachedManifestSchemaVersion };
}

/** The user's kept rows while they are young enough, and of the form that the backend speaks. Never rejects. */
export async function readCachedIpList({ scopeKey, userId }: ListOwner, now: () => number) {
  if (scopeKey === null || userId === null) return null;
  const key = nodeCacheKeyForUser(userId);
  const record = await readRecord(key, scopeKey).catch(noteStoreFailure);
  // A time in the future, as after the phone's clock was set back, would give a negative age and
  // pass as young.
  if (!record || record.ts > now()) return null;

  const { data, ts, cachedManifestSchemaVersion } = record;
  const ageHours = (now() - ts) / HOUR_MS;
  const facts = { ageHours: ageHours.toFixed(2), ref };
  // Rows of 45 minutes (0.75 h) are served with a warning below, rows of 90 minutes (1.5 h) are
  // refused, and exactly one hour still passes.
  if (ageHours > TTL_HOURS) {
    const more = { thresholdHours: TTL_HOURS.toFixed(2), publicOnly: true, scopeKey };
    logApp('warn', '[NodeCache] stale cache used (TTL exceeded, invalidating)', { ...facts, ...more });
    return null;
  }
  const lastSeenServerVersion = getLastManifestSchemaVersion();
  // Both versions must be known to disagree. Before the backend has named one, age alone decides.
  if (cachedManifestSchemaVersion && lastSeenServerVersion && cachedManifestSchemaVersion !== lastSeenServerVersion) {
    const versions = { cachedManifestSchemaVersion, lastSeenServerVersion };
    logApp('warn', '[NodeCache] schema mismatch (invalidating before connect)', { ...versions, ...facts });
    // Not awaited: the answer is null whether or not the removal succeeds.
    keyValue.removeMany([key, NODE_CACHE_KEY]).catch(noteStoreFailure);
    return null;
  }
  if (ageHours > WARNING_HOURS) {
    const limits = { warningThresholdHours: WARNING_HOURS.toFixed(2), ttlThresholdHours: TTL_HOURS.toFixed(2) };
    logApp('warn', '[NodeCache] stale cache used (within TTL, refreshing)', { ...facts, ...limits });
  }
  return { data, ageHours, cachedManifestSchemaVersion };
}

/** Keeps the rows for the next start, and their ways of discovery for a day without backend. Never rejects. */
export async function writeCachedIpList(rows: readonly IpListNode[], owner: ListOwner, ts: number): Promise<void> {
  const { scopeKey, userId } = owner;
  if (scopeKey === null || userId === null) return;
  // The version last seen at the time of writing, which a later read compares with the one seen by
  // then.
  const version = getLastManifestSchemaVersion();
  const data = rows.map(toPublicCachedNode);
  const record: CachedIpList = { data, scopeKey, publicOnly: true, ts, cachedManifestSchemaVersion: version };
  try {
    await keyValue.set(nodeCacheKeyForUser(userId), JSON.stringify(record));
    // Has its own catch, so a failure here does not keep the discovery policies from being stored.
    if (version) await keyValue.set(MANIFEST_VERSION_KEY, version).catch(noteStoreFailure);
    // Gets the full rows, not the stripped `data`, whose config has been blanked.
    await cacheDnsTxtDiscoveryPolicies(rows, scopeKey);
  } catch (error) {
    noteStoreFailure(error);
  }
}
