import { VPN93_FIVE_SITE_SUFFIXES } from '@/settings/content-reach';
import { asRecord, asText, asTrimmedText } from '@/utils/common/check';
import { normalizeLiveSuffixes } from '@/utils/routing/mode';

/** A public site by which a connection is measured. */
export interface ReachSite {
  label: string;
  host: string;
  expectedBlocked: boolean;
}

const VPN93_FIVE_EXTRA_MAX = 16;

/** The usable sites of a list from outside. */
export function cleanSites(list: unknown): ReachSite[] {
  if (!Array.isArray(list)) return [];
  return list.flatMap((item: unknown) => {
    const site = asRecord(item);
    const host = asTrimmedText(site?.['host']);
    if (!site || host === null) return [];
    return [{ label: asText(site['label']) ?? host, host, expectedBlocked: Boolean(site['expectedBlocked']) }];
  });
}

interface FiveSites {
  probe: ReachSite[];
  extraHosts: string[];
  suffixes: string[];
  /** Extra sites that were unusable or too many. */
  dropped: number;
}

/** The built-in sites and as many new ones of the extras as are taken. */
export function mergeFiveSites(extras: readonly ReachSite[] | null): FiveSites {
  const suffixes: string[] = [...VPN93_FIVE_SITE_SUFFIXES];
  const probe = suffixes.map((suffix, at) => ({ label: `five-${at + 1}`, host: `www.${suffix}`, expectedBlocked: false }));
  const extraHosts: string[] = [];
  let dropped = 0;
  for (const { label, host } of extras ?? []) {
    const [suffix] = normalizeLiveSuffixes([host]).suffixes;
    if (suffix !== undefined && suffixes.includes(suffix)) continue;
    if (suffix === undefined || extraHosts.length >= VPN93_FIVE_EXTRA_MAX) {
      dropped += 1;
      continue;
    }
    suffixes.push(suffix);
    extraHosts.push(host);
    // A label with a dot is a host name, which markers do not carry.
    const isName = label !== '' && !label.includes('.');
    probe.push({ label: isName ? label : `five-${probe.length + 1}`, host, expectedBlocked: false });
  }
  return { probe, extraHosts, suffixes, dropped };
}

const siteOf = (host: string) => host.trim().toLowerCase().replace(/\.+$/, '').replace(/^www\./, '');

/** Puts the five sites first and leaves out the live sites that repeat them. */
export function withFiveSiteProbeSites(
  live: readonly ReachSite[],
  five: readonly ReachSite[],
  enabled: boolean,
): readonly ReachSite[] {
  if (!enabled) return live;
  const known = new Set(five.map(({ host }) => siteOf(host)));
  return [...five, ...live.filter(({ host }) => !known.has(siteOf(host)))];
}
