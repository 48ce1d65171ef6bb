import { isWithin } from '@/utils/common/clock';
import { fireMarker } from '@/utils/fire-marker';
import { hostnameOf } from './origin';

const ROUTE_STRIKE_SPACING_MS = 60_000;
const ROUTE_STRIKE_WINDOW_MS = 900_000;
const ROUTE_STRIKES_TO_CLEAR = 2;
const ROUTE_QUARANTINE_MS = 600_000;

interface Strike {
  at: number;
  fail: string;
}

/** One choice of a preferred origin. Late answers count only for the choice that they belong to. */
interface Route {
  readonly origin: string;
  readonly since: number;
  served: number;
  strikes: Strike[];
}

export interface ApiRouteStatus {
  /** "builtin" or the host name of the preferred origin. */
  current: string;
  /** ISO 8601. */
  since: string;
  strikes: number;
}

/** The dynamic origin that takes every request while it stays healthy. */
export class PreferredRoute {
  current: Route | null = null;
  private builtInSince = Date.now();
  private readonly struckOffAt = new Map<string, number>();

  choose(origin: string): void {
    this.current = { origin, since: Date.now(), served: 0, strikes: [] };
  }

  /** Notes a failure of a route; repeated ones drop it and keep its origin out of the next selections. */
  recordApiRouteStrike(route: Route | null, fail: string): void {
    const now = Date.now();
    if (!route || route !== this.current) return;
    if (isWithin(ROUTE_STRIKE_SPACING_MS, route.strikes.at(-1)?.at ?? -Infinity, now)) return;
    route.strikes = [...this.recentStrikes(now), { at: now, fail }];
    if (route.strikes.length < ROUTE_STRIKES_TO_CLEAR) return;
    this.clearApiRoute('strikes');
    this.struckOffAt.set(route.origin, now);
  }

  clearApiRoute(reason: string): void {
    const route = this.current;
    if (!route) return;
    const now = Date.now();
    fireMarker('vpn331-api-route', {
      event: 'cleared',
      reason,
      served: route.served,
      ageMs: now - route.since,
      strikeFails: this.recentStrikes(now).map(({ fail }) => fail),
    });
    this.current = null;
    this.builtInSince = now;
  }

  isQuarantined(origin: string): boolean {
    return isWithin(ROUTE_QUARANTINE_MS, this.struckOffAt.get(origin) ?? -Infinity);
  }

  status(): ApiRouteStatus {
    const route = this.current;
    return {
      current: route ? hostnameOf(route.origin) : 'builtin',
      since: new Date(route?.since ?? this.builtInSince).toISOString(),
      strikes: this.recentStrikes(Date.now()).length,
    };
  }

  private recentStrikes(now: number): Strike[] {
    return this.current?.strikes.filter(({ at }) => isWithin(ROUTE_STRIKE_WINDOW_MS, at, now)) ?? [];
  }
}
