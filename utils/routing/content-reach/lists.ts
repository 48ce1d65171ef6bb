import { LIVESTREAM_REACH_SITES_FALLBACK } from '@/settings/content-reach';
import type { ReachSite } from './sites';

/** Where a list in force came from; "bo" is the backend. */
export type ListSource = 'builtin' | 'persisted' | 'bo';

/** The lists in force. Null stands for the build's own. */
export const lists: {
  live: readonly ReachSite[] | null;
  version: number | null;
  source: ListSource;
  fiveExtras: readonly ReachSite[] | null;
  fiveSource: ListSource;
} = { live: null, version: null, source: 'builtin', fiveExtras: null, fiveSource: 'builtin' };

export function getLivestreamReachSites(): readonly ReachSite[] {
  return lists.live ?? LIVESTREAM_REACH_SITES_FALLBACK;
}

/** An empty list brings the build's own back. */
export function setLivestreamReachSitesOverride(sites?: readonly ReachSite[] | null): void {
  if (sites && sites.length > 0) lists.live = Object.freeze([...sites]);
  else Object.assign(lists, { live: null, source: 'builtin', version: null });
}
