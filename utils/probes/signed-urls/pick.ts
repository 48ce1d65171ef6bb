import { nameplateOf, type SignedUrlEntry, type SignedUrlPool } from './entry';

/** A URL that expires during the probe would make a good path look blocked. */
const LEAST_REMAINING_LIFE_S = 60;

/** NaN for a time that does not parse, which is never usable. */
const expirySeconds = (entry: SignedUrlEntry) => Math.floor(Date.parse(entry.expires_at) / 1000);

function usableEntries(pool: SignedUrlPool | null): SignedUrlEntry[] {
  const now = Math.floor(Date.now() / 1000);
  return pool?.urls.filter((entry) => expirySeconds(entry) - now >= LEAST_REMAINING_LIFE_S) ?? [];
}

/** Of equals, the first. */
function highest<Item>(items: readonly Item[], score: (item: Item) => number): Item | null {
  return items.reduce<Item | null>((best, item) => (best === null || score(item) > score(best) ? item : best), null);
}

export function pickFreshestSignedUrl(pool: SignedUrlPool | null): SignedUrlEntry | null {
  return highest(usableEntries(pool), expirySeconds);
}

/** The freshest URL of the edge that was probed longest ago, so that one bad edge does not decide every run. */
export function pickFreshestSignedUrlByNameplate(
  pool: SignedUrlPool | null,
  lastProbedAtMs: ReadonlyMap<string, number>,
): SignedUrlEntry | null {
  const usable = usableEntries(pool);
  const due = highest(usable.map(nameplateOf), (nameplate) => -(lastProbedAtMs.get(nameplate) ?? -Infinity));
  const ofThatEdge = usable.filter((entry) => nameplateOf(entry) === due);
  return highest(ofThatEdge, expirySeconds);
}
