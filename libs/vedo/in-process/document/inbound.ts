import { IN_REGION_DOH_RESOLVER } from '@/settings/in-process-profile';
import { MAIN_URLTEST_GROUP } from '@/settings/engine';
import type { JsonRecord } from '@/utils/common/check';

export interface DnsServer extends JsonRecord {
  type: string;
  server: string;
  detour?: string;
}

export const vlessDnsConfig = (): DnsServer => ({ type: 'https', server: IN_REGION_DOH_RESOLVER, server_port: 443 });

export const routeExcludeAddressesForDns = ({ server, detour }: DnsServer): string[] =>
  detour === MAIN_URLTEST_GROUP ? [] : [server];

export interface Inbound extends JsonRecord {
  route_exclude_address?: readonly string[];
}

export const genInboundConfig = (interfaceName: string): Inbound => ({
  type: 'tun',
  tag: 'tun-in',
  interface_name: interfaceName,
  mtu: 1400,
  address: ['172.19.0.1/30'],
  auto_route: true,
  stack: 'mixed',
  strict_route: true,
});

function asRange(address: string): string[] {
  if (/^\d{1,3}(\.\d{1,3}){3}$/.test(address)) return [`${address}/32`];
  return address.includes(':') ? [`${address}/128`] : [];
}

/** Keeps the legs' own servers out of the tunnel, which would otherwise lead into itself. Names cannot be excluded. */
export function applyRouteExcludes(inbound: Inbound, addresses: readonly string[]): Inbound {
  const ranges = [...new Set(addresses.flatMap(asRange))];
  return ranges.length > 0 ? { ...inbound, route_exclude_address: ranges } : inbound;
}
