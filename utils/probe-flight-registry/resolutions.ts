import {
  GOOGLE_CLOUD_PREFIXES,
  GOOGLE_PREFIXES,
  KNOWN_POISON_PREFIXES,
  SPECIAL_USE_PREFIXES,
} from '@/settings/address-classes';
import { systemClock, type Clock } from '@/utils/common/clock';
import { beginsWithAny } from './prefixes';

const VALID_MS = 900_000;
const MOST_HOSTS = 64;

export type ResolvedIpClass = 'poison_known' | 'sinkhole' | 'google_cidr' | 'gcp_broad' | 'other';

/** Private 172.16.0.0/12 and carrier-grade 100.64.0.0/10, which no text prefix covers. */
function isSpecialUseBlock(ip: string): boolean {
  const [first, second] = ip.split('.').map(Number);
  if (second === undefined) return false;
  return (first === 172 && second >= 16 && second <= 31) || (first === 100 && second >= 64 && second <= 127);
}

export function classifyResolvedIp(ip: unknown): ResolvedIpClass {
  if (typeof ip !== 'string') return 'other';
  if (beginsWithAny(ip, KNOWN_POISON_PREFIXES)) return 'poison_known';
  if (beginsWithAny(ip, SPECIAL_USE_PREFIXES) || isSpecialUseBlock(ip)) return 'sinkhole';
  if (beginsWithAny(ip, GOOGLE_PREFIXES)) return 'google_cidr';
  if (beginsWithAny(ip, GOOGLE_CLOUD_PREFIXES)) return 'gcp_broad';
  return 'other';
}

const normHost = (host: string | null | undefined) => (host ?? '').trim().toLowerCase().replace(/\.$/, '');

/** What the app's own probes resolved, to compare with what other apps dialled. */
export function createProbeResolutionMap(clock: Clock = systemClock) {
  const entries = new Map<string, { ipClass: ResolvedIpClass; ts: number }>();

  function evictOldest(): void {
    const oldest = [...entries].reduce((old, entry) => (entry[1].ts < old[1].ts ? entry : old));
    entries.delete(oldest[0]);
  }

  return {
    recordProbeResolution(host: string | null | undefined, ip: unknown): void {
      const key = normHost(host);
      if (key === '' || typeof ip !== 'string' || ip === '') return;
      entries.set(key, { ipClass: classifyResolvedIp(ip), ts: clock.now() });
      if (entries.size > MOST_HOSTS) evictOldest();
    },

    getProbeResolution(host: string | null | undefined): ResolvedIpClass | null {
      const key = normHost(host);
      const entry = entries.get(key);
      if (!entry) return null;
      if (clock.now() - entry.ts <= VALID_MS) return entry.ipClass;
      entries.delete(key);
      return null;
    },

    resetProbeResolutionMap: (): void => entries.clear(),
  };
}

export const { recordProbeResolution, getProbeResolution, resetProbeResolutionMap } = createProbeResolutionMap();
