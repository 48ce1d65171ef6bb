import { systemClock, type Clock } from '@/utils/common/clock';

const LONGEST_LIST = 64;
const COMPLETED_LIFE_MS = 10_000;
const OPEN_LIFE_MS = 60_000;
const DOTTED_FOUR = /^\d{1,3}(?:\.\d{1,3}){3}$/;

interface Target {
  host: string | null;
  ip: string | null;
}

interface ProbeFlight extends Target {
  probeName: string;
  startedAtMs: number;
  /** 0 while the probe is under way. */
  completedAtMs: number;
}

function extractHost(target: string): Target {
  const text = target.trim().toLowerCase();
  const [host = ''] = text.slice(text.includes('://') ? text.indexOf('://') + 3 : 0).split(/[/:]/);
  if (host === '') return { host: null, ip: null };
  return DOTTED_FOUR.test(host) ? { host: null, ip: host } : { host, ip: null };
}

const isSameOrSubdomain = (one: string, other: string) =>
  one === other || one.endsWith(`.${other}`) || other.endsWith(`.${one}`);

/** The probes that the app itself has under way, so that their traffic is told from the member's. */
export function createProbeFlightRegistry(clock: Clock = systemClock) {
  let flights: ProbeFlight[] = [];

  function prune(now: number): void {
    const isLive = ({ startedAtMs, completedAtMs }: ProbeFlight) =>
      completedAtMs > 0 ? now - completedAtMs <= COMPLETED_LIFE_MS : now - startedAtMs <= OPEN_LIFE_MS;
    flights = flights.filter(isLive).slice(-LONGEST_LIST);
  }

  return {
    /** The target is a URL, a host with or without a port, or an IPv4 address. */
    registerProbeFlight(probeName: string, target: string): number {
      const now = clock.now();
      prune(now);
      flights.push({ probeName, ...extractHost(target), startedAtMs: now, completedAtMs: 0 });
      return now + Math.random();
    },

    /** Of several open probes of one name the oldest is completed. */
    completeProbeFlight(probeName: string): void {
      const flight = flights.find((open) => open.probeName === probeName && open.completedAtMs === 0);
      if (flight) flight.completedAtMs = clock.now();
    },

    /** The name of the newest probe that went to this host or address. */
    matchActiveProbe({ host, ip }: Target): string | null {
      prune(clock.now());
      const wantedHost = host?.toLowerCase();
      const matches = (flight: ProbeFlight) =>
        (!!ip && flight.ip === ip) || (!!wantedHost && !!flight.host && isSameOrSubdomain(wantedHost, flight.host));
      return flights.filter(matches).at(-1)?.probeName ?? null;
    },
  };
}

export const { registerProbeFlight, completeProbeFlight, matchActiveProbe } = createProbeFlightRegistry();
