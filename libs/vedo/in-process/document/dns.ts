import { MAIN_URLTEST_GROUP } from '@/settings/engine';
import {
  CARRIER_DNS_OVERRIDE_DOMAINS,
  DOH_ROTATION,
  IN_REGION_DOH_RESOLVER,
  IN_REGION_RULE_SETS,
} from '@/settings/in-process-profile';
import { configuredApiHostNames } from '@/utils/backend/runtime-config';
import { tagsOf, withOwnTags } from '../outbound';
import type { DnsServer } from './inbound';
import { hasEgress, when, type EngineOptions } from './options';

export const DNS_PROXY_TAG = 'dns_proxy';
const DNS_DIRECT_TAG = 'dns_direct';
const THROUGH_TUNNEL = { detour: MAIN_URLTEST_GROUP };

/** The hosts of the app's own service, where they are to be reached past the tunnel. */
export const controlPlaneHosts = ({ directControlPlane = true }: EngineOptions): string[] =>
  directControlPlane ? configuredApiHostNames() : [];

function odohServers({ odohServer }: EngineOptions) {
  if (!odohServer) return [];
  const { proxyUrl: proxy_url, targetUrl: target_url } = odohServer;
  return [{ type: 'odoh', tag: 'dns_odoh', proxy_url, target_url, ...THROUGH_TUNNEL }];
}

function rotationServers({ disabledDohProviders = [] }: EngineOptions) {
  const disabled = disabledDohProviders.map((name) => name.toLowerCase());
  return DOH_ROTATION.filter(({ provider }) => !disabled.includes(provider)).map(({ provider, server }) => ({
    type: 'https',
    tag: `dns_doh_${provider}`,
    server,
    ...THROUGH_TUNNEL,
  }));
}

function nodeServers({ dnsTransports = [] }: EngineOptions, taken: readonly string[]) {
  const servers = dnsTransports.map(({ tag, port, ...rest }, at) => ({
    ...rest,
    tag: tag ?? `dns_transport_${at + 1}`,
    server_port: port,
  }));
  return withOwnTags(servers, taken);
}

/** Names are resolved through the tunnel, but for those that are also reached past it. */
export function dnsSection(dnsProxyServer: DnsServer, options: EngineOptions) {
  const proxy = { ...dnsProxyServer, tag: DNS_PROXY_TAG };
  const near = [
    { type: 'https', tag: DNS_DIRECT_TAG, server: IN_REGION_DOH_RESOLVER },
    { type: 'local', tag: 'local' },
  ];
  const [odoh, rotation] = [odohServers(options), rotationServers(options)];
  const ofNode = nodeServers(options, tagsOf([proxy, ...odoh, ...rotation, ...near]));
  // The most private one first, then the node's own choice, then ours.
  const final = [...odoh, ...ofNode, ...rotation][0]?.tag ?? DNS_PROXY_TAG;

  const { ruleRouting = true, carrierCmDnsOverride = false } = options;
  const hosts = controlPlaneHosts(options);
  return {
    servers: [proxy, ...odoh, ...rotation, ...ofNode, ...near],
    rules: [
      ...when(hosts.length > 0, { domain: hosts, server: DNS_DIRECT_TAG }),
      ...when(carrierCmDnsOverride && !hasEgress(options), {
        domain_suffix: CARRIER_DNS_OVERRIDE_DOMAINS,
        server: final,
      }),
      ...when(ruleRouting, { rule_set: [IN_REGION_RULE_SETS.sites], server: DNS_DIRECT_TAG }),
    ],
    final,
  };
}
