import { fnv1a32, normalizeLiveSuffixes, type RoutingMode } from '@/utils/routing/mode';
import { getLivestreamReachSites, lists, type ListSource } from './lists';
import { mergeFiveSites, type ReachSite } from './sites';

/** The lists as one profile was built with them. */
export interface LivestreamRoutingSnapshot {
  /** As the lists have them; the profile normalises them. */
  hosts: string[];
  version: number | null;
  source: ListSource;
  count: number;
  hash: string;
  fiveSource: ListSource;
  fiveCount: number;
  fiveHash: string;
  fiveProbe: ReachSite[];
}

let ofProfile: LivestreamRoutingSnapshot | null = null;
/** Of the smart-mode connection in force. */
let ofSession: LivestreamRoutingSnapshot | null = null;

const hashOf = (suffixes: readonly string[]) => fnv1a32(suffixes.join('\n'));

export function getLivestreamRoutingSnapshot(): LivestreamRoutingSnapshot {
  const { version, source, fiveExtras, fiveSource } = lists;
  const five = mergeFiveSites(fiveExtras);
  const hosts = [...five.extraHosts, ...getLivestreamReachSites().map(({ host }) => host)];
  const { suffixes } = normalizeLiveSuffixes(hosts);
  return {
    hosts,
    version,
    source,
    count: suffixes.length,
    hash: hashOf(suffixes),
    fiveSource,
    fiveCount: five.suffixes.length,
    fiveHash: hashOf(five.suffixes),
    fiveProbe: five.probe,
  };
}

/** The snapshot to build a smart-mode profile with. */
export function takeLivestreamSnapshotForProfile(): LivestreamRoutingSnapshot {
  ofProfile = getLivestreamRoutingSnapshot();
  return ofProfile;
}

/** Called when a connection is in force, or has ended, with its mode. */
export function commitLivestreamSessionSnapshot(mode: RoutingMode | null): void {
  ofSession = mode === 'smart' ? ofProfile : null;
}

const inForce = () => ofSession ?? getLivestreamRoutingSnapshot();

export type LivestreamHeaderSnapshot = Omit<LivestreamRoutingSnapshot, 'hosts' | 'fiveProbe'>;

export function getLivestreamHeaderSnapshot(): LivestreamHeaderSnapshot {
  const { version, source, count, hash, fiveSource, fiveCount, fiveHash } = inForce();
  return { version, source, count, hash, fiveSource, fiveCount, fiveHash };
}

export function getFiveSiteProbeSites(): readonly ReachSite[] {
  return inForce().fiveProbe;
}
