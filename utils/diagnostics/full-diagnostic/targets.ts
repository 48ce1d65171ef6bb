/*
 * Builds the lists of ports and the backend hostname that the diagnostic probes. The direct port
 * is included in each list, while a TLS port needs both a domain and its protocol among those
 * asked for. The default list passes fixed hosts through the same builder and then adds the CDN
 * port.
 */
import {
  ANYTLS_OUTBOUND_TYPE as PROTO_SK6_ANYTLS,
  REALITY_PROTOCOL_TYPE as PROTO_VLESS_REALITY,
  SK6_OUTBOUND_TYPE as PROTO_SK6_DIRECT,
  SK6_WS_PROTOCOL,
  TAG_MATCH_GROUP_KEY as PROTO_SK6_SHADOWTLS,
  TROJAN_OUTBOUND_TYPE,
} from '@/settings/engine';
import { CDN_HOST, DIRECT_ENDPOINT_ADDRESS, TLS_ENDPOINT_HOST } from '@/settings/full-diagnostic';
import { apiUrl, hostnameOf } from '@/utils/backend/fetch';
import type { TcpProbeTarget } from './types';

interface Endpoints {
  endpointHost: string;
  anytlsDomain?: string;
  shadowtlsDomain?: string;
  protocols?: readonly string[];
}

/**
 * The label is made from the port, so the text shown can't drift from the port that is probed.
 */
function portOf(name: string, protocol: string, host: string, port: number, tls: boolean): TcpProbeTarget {
  return { label: `${name} (${port}/tcp)`, protocol, host, port, tls };
}

/** The direct port, and that of each asked protocol which has a domain. */
export function buildTcpProbeTargets(endpoints: Endpoints): TcpProbeTarget[] {
  const { endpointHost, anytlsDomain, shadowtlsDomain, protocols = [] } = endpoints;
  // Trojan and VLESS Reality have no domain field of their own; they use the AnyTLS domain, or the
  // ShadowTLS one if that is missing or empty.
  const eitherDomain = anytlsDomain || shadowtlsDomain;
  // Returns a list of one or none, so that a leg which doesn't apply vanishes when it is spread
  // below.
  const overTls = (name: string, protocol: string, host: string | undefined, port: number) =>
    host && protocols.includes(protocol) ? [portOf(name, protocol, host, port, true)] : [];
  return [
    portOf('SK6 direct', PROTO_SK6_DIRECT, endpointHost, 10137, false),
    ...overTls('ShadowTLS', PROTO_SK6_SHADOWTLS, shadowtlsDomain, 8443),
    ...overTls('AnyTLS', PROTO_SK6_ANYTLS, anytlsDomain, 443),
    ...overTls('Trojan', TROJAN_OUTBOUND_TYPE, eitherDomain, 2083),
    ...overTls('VLESS Reality', PROTO_VLESS_REALITY, eitherDomain, 2087),
  ];
}

/** One port for each leg that the service runs. */
export function getDefaultProbeTargets(): TcpProbeTarget[] {
  const legs = buildTcpProbeTargets({
    endpointHost: DIRECT_ENDPOINT_ADDRESS,
    anytlsDomain: TLS_ENDPOINT_HOST,
    shadowtlsDomain: TLS_ENDPOINT_HOST,
    protocols: [PROTO_SK6_ANYTLS, PROTO_SK6_DIRECT, TROJAN_OUTBOUND_TYPE, PROTO_VLESS_REALITY],
  });
  // Added apart from the builder because it has its own host and is a plain port.
  return [...legs, portOf('SK6-WS CDN', SK6_WS_PROTOCOL, CDN_HOST, 80, false)];
}

/** The host of the backend origin in use; none in a build without an origin. */
export function backendDnsHostname(): string[] {
  // The result is a list, so that the caller can spread it into its hostnames without a check for
  // a missing host.
  const hostname = hostnameOf(apiUrl('/'));
  return hostname ? [hostname] : [];
}
