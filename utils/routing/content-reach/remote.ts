import { keyValue } from '@/platform/key-value';
import { backendFetch } from '@/utils/backend/fetch';
import { BRAND_FEATURES } from '@/utils/brand';
import { asFiniteNumber, asRecord, parseJson, type JsonRecord } from '@/utils/common/check';
import { tokenManager } from '@/utils/credentials/token-manager';
import { fireMarker } from '@/utils/fire-marker';
import { normalizeLiveSuffixes } from '@/utils/routing/mode';
import { lists, setLivestreamReachSitesOverride, type ListSource } from './lists';
import { cleanSites, mergeFiveSites, type ReachSite } from './sites';

const LIVESTREAM_STORAGE_KEY = 'veltrane.livestreamReachSites.v1';
const CONFIG_PATH = '/api/client/content-reach-config';
const TIMEOUT_MS = 8_000;

/** Whether a copy of the backend is in force, so that no other is fetched. */
let applied = false;

export function resetContentReachConfigApplied(): void {
  applied = false;
}

function applyLive(sites: readonly ReachSite[], source: ListSource, version: unknown): void {
  setLivestreamReachSitesOverride(sites);
  Object.assign(lists, { source, version: asFiniteNumber(version) });
}

function applyFive(sites: readonly ReachSite[], fiveSource: ListSource): void {
  Object.assign(lists, { fiveExtras: Object.freeze([...sites]), fiveSource });
}

/** Brings the stored lists back. A copy that the backend has sent meanwhile stays. */
export async function hydrateLivestreamReachSites(): Promise<void> {
  if (!BRAND_FEATURES.connectionMode) return;
  // Lists that cannot be read are fetched anew.
  const stored = asRecord(parseJson((await keyValue.get(LIVESTREAM_STORAGE_KEY).catch(() => null)) ?? ''));
  if (!stored) return;
  const live = cleanSites(stored['sites']);
  const five = cleanSites(stored['five']);
  if (live.length > 0 && !lists.live) applyLive(live, 'persisted', stored['version']);
  if (five.length > 0 && !lists.fiveExtras) applyFive(five, 'persisted');
}

function persist(): void {
  const { version, live: sites, fiveExtras: five } = lists;
  const text = JSON.stringify({ version, fetchedAt: Date.now(), sites, five });
  void keyValue.set(LIVESTREAM_STORAGE_KEY, text).catch(() => undefined); // The lists are in force all the same.
}

/** Fetches the backend's lists until one copy has been applied. Never rejects. */
export async function fetchAndApplyContentReachConfig(): Promise<void> {
  if (applied) return;
  const reports = BRAND_FEATURES.connectionMode;
  const mark = (fields: JsonRecord) => {
    if (reports) fireMarker('vpn93-livestream-config', fields);
  };
  try {
    const token = await tokenManager.getBearerToken();
    const headers = token ? { Authorization: `Bearer ${token}` } : undefined;
    const reply = await backendFetch(CONFIG_PATH, { headers, timeoutMs: TIMEOUT_MS });
    if (reply.ok) mark(applyConfig(asRecord(asRecord(await reply.json())?.['data']) ?? {}, reports));
    else mark({ outcome: 'http_error', status: reply.status });
  } catch (error) {
    mark({ outcome: 'exception', error: error instanceof Error ? error.name : 'unknown' });
  }
}

/** Puts the usable lists in force and returns what is told of them. Without the choice of mode nothing is stored. */
function applyConfig(config: JsonRecord, hasModes: boolean): JsonRecord {
  const { fiveSites, livestreamReachSites, version } = config;
  const five = hasModes && Array.isArray(fiveSites) ? cleanSites(fiveSites) : null;
  const fiveFields = { five_count: five?.length ?? -1, five_dropped: five ? mergeFiveSites(five).dropped : 0 };
  const hasFive = five !== null && fiveFields.five_dropped < five.length;
  if (hasFive) applyFive(five, 'bo');

  const live = cleanSites(livestreamReachSites);
  const hasLive = live.length > 0;
  if (hasLive) applyLive(live, 'bo', version);

  applied ||= hasFive || hasLive;
  if (hasModes && (hasFive || hasLive)) persist();
  if (!hasLive) return { outcome: 'empty', ...fiveFields };
  const hosts = [...mergeFiveSites(lists.fiveExtras).extraHosts, ...live.map(({ host }) => host)];
  const { dropped } = normalizeLiveSuffixes(hosts);
  return { outcome: 'applied', count: live.length, dropped, version: lists.version, ...fiveFields };
}
