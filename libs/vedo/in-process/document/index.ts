import type { Outbound } from '../outbound';
import type { Random } from '../sources';
import { dnsSection } from './dns';
import { egressGroup, mainGroup } from './groups';
import type { DnsServer, Inbound } from './inbound';
import { DIRECT_TAG, type EngineOptions } from './options';
import { routeSection } from './route';

export { applyRouteExcludes, genInboundConfig, routeExcludeAddressesForDns, vlessDnsConfig } from './inbound';

interface Parts {
  dnsProxyServer: DnsServer;
  inbound: Inbound;
  options: EngineOptions;
}

function layOut({ dnsProxyServer, inbound, options }: Parts, outbounds: readonly Outbound[]) {
  const onAndroid = options.routePlatform === 'android' && { bind_interface: 'wlan0', domain_strategy: 'ipv4_only' };
  const direct: Outbound = { type: 'direct', tag: DIRECT_TAG, ...onAndroid };
  return {
    dns: dnsSection(dnsProxyServer, options),
    experimental: { cache_file: { enabled: true, path: `${options.srsCacheDir}/cache.db` } },
    log: { level: 'warning' },
    inbounds: [inbound],
    outbounds: [...outbounds, direct],
    route: routeSection(options),
  };
}

export type EngineConfig = ReturnType<typeof layOut>;

interface RoutingParts extends Parts {
  /** Never empty: nothing else may stand in for the way out. */
  pool: readonly [Outbound, ...Outbound[]];
  /** The transports that legs go through. */
  chained?: readonly Outbound[];
}

export function buildRoutingEngineConfig({ pool, chained = [], ...parts }: RoutingParts, random: Random): EngineConfig {
  const { options } = parts;
  const lastResort = options.lastResortOutbounds ?? [];
  return layOut(parts, [...mainGroup(pool, options, random), ...chained, ...egressGroup(options), ...lastResort]);
}

/** Everything through one outbound, with no rules by region. */
export function buildSimpleEngineConfig({ proxy, ...parts }: Parts & { proxy: Outbound }): EngineConfig {
  return layOut({ ...parts, options: { ...parts.options, ruleRouting: false } }, [proxy]);
}
