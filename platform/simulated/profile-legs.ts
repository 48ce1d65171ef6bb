/*
 * Turns a node request into the outbounds of a profile. The legs of a node come either from its
 * VLESS configuration alone or from its SK6 and protocol entries, which are then filtered and
 * ranked. Pool, egress and transport outbounds are built by separate calls. The SK6 leg through
 * AnyTLS refers to the transport outbound by tag only, so a profile that holds this leg needs the
 * result of both calls.
 */
import {
  ANYTLS_OUTBOUND_TYPE,
  ANYTLS_TRANSPORT_TAG,
  GE_WORKER_GROUP_KEY,
  HYSTERIA2_OUTBOUND_TYPE,
  REALITY_PROTOCOL_TYPE,
  SK6_ANYTLS_TAG,
  SK6_DIRECT_TAG,
  SK6_OUTBOUND_TYPE,
  SK6_WS_CDN_TAG,
  SK6_WS_PROTOCOL,
  TROJAN_OUTBOUND_TYPE,
  VLESS_BACKUP_TAG_PREFIX,
  VLESS_GE_TAG_PREFIX,
  VLESS_NODE_TAG_PREFIX,
  VLESS_POOL_TAG_PREFIX,
} from '@/settings/engine';
import type { Endpoint, NodeRequest, ProtocolEntry, VlessConfig, Worker } from './profile-request';

export interface Outbound {
  type: string;
  tag: string;
  [field: string]: unknown;
}

const tls = (server_name: string | undefined, more: object = {}) => ({ enabled: true, server_name, ...more });

function sk6Legs({ lineIP, port, token, relay, at }: NodeRequest): Outbound[] {
  // An empty token yields an empty list, so the leg vanishes when spread. The fallbacks below use
  // ??, so an empty token of a leg's own is not replaced by the node's and also drops the leg.
  const leg = (tag: string, server: string, server_port: number, ownToken: string, more: object = {}): Outbound[] =>
    ownToken ? [{ type: SK6_OUTBOUND_TYPE, tag, server, server_port, token: ownToken, ...more }] : [];
  const ws = { protocol: SK6_WS_PROTOCOL, path: relay?.sk6WsPath };
  const through = { detour: ANYTLS_TRANSPORT_TAG };
  const isDirect = !relay?.suppressDirectSk6;
  // The WebSocket leg straight to the node is only offered when no CDN domain is there to carry
  // it.
  const hasDirectWs = isDirect && relay?.hasSk6Ws && !relay.cdnDomain;
  return [
    ...(isDirect ? leg(SK6_DIRECT_TAG, lineIP, port, token) : []),
    ...(relay?.cdnDomain ? leg(SK6_WS_CDN_TAG, relay.cdnDomain, relay.cdnPort, relay.wsToken ?? token, ws) : []),
    ...(hasDirectWs ? leg(SK6_WS_PROTOCOL, lineIP, relay.sk6WsPort, token, ws) : []),
    ...(at ? leg(SK6_ANYTLS_TAG, at.innerServer ?? lineIP, at.innerPort ?? port, at.innerToken ?? token, through) : []),
  ];
}

/** Outbounds that other legs go through; no group tests them. */
export function transports({ at }: NodeRequest): Outbound[] {
  if (!at) return [];
  const { domain, port, password, sni = domain } = at;
  const address = { server: domain, server_port: port };
  return [{ type: ANYTLS_OUTBOUND_TYPE, tag: ANYTLS_TRANSPORT_TAG, ...address, password, tls: tls(sni) }];
}

function protocolLeg(entry: ProtocolEntry, lineIP: string): Outbound {
  const { type, tag, server = lineIP, port, sni, alpn, password, obfs } = entry;
  const address = { tag, server, server_port: port };
  // A Reality entry is the one kind whose type is rewritten: it becomes a vless outbound, with its
  // keys under tls. Other entries keep their type and use a password.
  if (type !== REALITY_PROTOCOL_TYPE) return { type, ...address, password, obfs, tls: tls(sni, { alpn }) };
  const reality = { enabled: true, public_key: entry.public_key, short_id: entry.short_id };
  return { type: 'vless', ...address, uuid: entry.uuid, flow: entry.flow, tls: tls(sni, { reality }) };
}

/**
 * A given host replaces both the Host header and the TLS server name, while the connection still
 * goes to the endpoint's address.
 */
function vlessLeg(tag: string, { address, port }: Endpoint, config: VlessConfig, host?: string): Outbound {
  const { uuid, wsPath: path, wsHost, sni } = config;
  const transport = { type: 'ws', path, headers: { Host: host ?? wsHost } };
  return { type: 'vless', tag, server: address, server_port: port, uuid, tls: tls(host ?? sni), transport };
}

/**
 * The request's preferred endpoints win over those of the configuration; the own address serves
 * when both lists are empty, so the result never is.
 */
function endpointsOf(config: VlessConfig, own: Endpoint, preferred: readonly Endpoint[]): readonly Endpoint[] {
  if (preferred.length > 0) return preferred;
  return config.preferredIPs.length > 0 ? config.preferredIPs : [own];
}

function vlessNodeLegs(config: VlessConfig, { lineIP, port, overridePreferredIPs }: NodeRequest): Outbound[] {
  const endpoints = endpointsOf(config, { address: lineIP, port }, overridePreferredIPs);
  // Each backup domain is paired with each endpoint: 2 domains and 3 endpoints give 6 backup legs,
  // listed after the 3 plain ones.
  const backups = config.backupDomains.flatMap((domain) =>
    endpoints.map((endpoint) => {
      const tag = `${VLESS_BACKUP_TAG_PREFIX}${domain.split('.')[0]}-${endpoint.address}`;
      return vlessLeg(tag, endpoint, config, domain);
    }),
  );
  return [...endpoints.map((one, at) => vlessLeg(`${VLESS_NODE_TAG_PREFIX}${at + 1}`, one, config)), ...backups];
}

export function poolLegs(workers: readonly Worker[], preferred: readonly Endpoint[]): Outbound[] {
  // Numbers are given after flattening, so they count endpoints, not workers: a worker with two
  // endpoints takes 1 and 2, and the next one starts at 3.
  return workers
    .flatMap(({ ip, port, vc }) =>
      endpointsOf(vc, { address: ip, port }, preferred).map((endpoint) => ({ endpoint, vc })),
    )
    .map(({ endpoint, vc }, at) => vlessLeg(`${VLESS_POOL_TAG_PREFIX}${at + 1}`, endpoint, vc));
}

const EGRESS_PREFIXES: Record<string, string> = { reality: 'reality-ge-', trojan: 'trojan-ge-', hysteria2: 'hy2-ge-' };
const EGRESS_TYPES: Record<string, string> = { trojan: TROJAN_OUTBOUND_TYPE, hysteria2: HYSTERIA2_OUTBOUND_TYPE };

/** Legs for destinations that want an egress of their own. */
export function egressLegs({ ut, vw, lineIP, port }: NodeRequest): Outbound[] {
  // This switch drops the worker legs as well as the tiers.
  if (ut.google_egress_route_suppressed) return [];
  const tiers = (ut.ge_tiers?.tiers ?? []).map(({ kind, nodeId, outbound }, at): Outbound => {
    const id = nodeId ?? at + 1;
    const isWorker = kind === GE_WORKER_GROUP_KEY;
    const tag = isWorker ? `${VLESS_GE_TAG_PREFIX}t${id}-ge` : `${EGRESS_PREFIXES[kind] ?? `${kind}-`}${id}`;
    // The tier's own outbound is spread last, so its fields override the type, tag, server and
    // port set here.
    return { type: EGRESS_TYPES[kind] ?? 'vless', tag, server: lineIP, server_port: port, ...outbound };
  });
  const workers = vw.map(({ ip, port: workerPort, vc }, at) =>
    vlessLeg(`${VLESS_GE_TAG_PREFIX}${at + 1}-ge`, { address: ip, port: workerPort }, vc),
  );
  return [...tiers, ...workers];
}

/** The group of the fallback order that a leg belongs to. */
function fallbackGroup({ type, tag }: Outbound): string {
  // Tags are looked at before the type, because SK6 legs share one type whatever carries them.
  if (tag === SK6_WS_CDN_TAG || tag === SK6_WS_PROTOCOL) return SK6_WS_PROTOCOL;
  if (tag.includes(ANYTLS_OUTBOUND_TYPE)) return ANYTLS_OUTBOUND_TYPE;
  return type === 'vless' ? REALITY_PROTOCOL_TYPE : type;
}

/** The ways out of one node, best first, without those that the node switched off. */
export function nodeLegs(request: NodeRequest): Outbound[] {
  // With a VLESS configuration, the protocol entries, the switched-off tags and the fallback order
  // play no part.
  if (request.vc) return vlessNodeLegs(request.vc, request);
  const lastResort = new Set(request.ps.filter(({ priority }) => priority === 'last-resort').map(({ tag }) => tag));
  const rank = (leg: Outbound) => {
    const place = request.fp.indexOf(fallbackGroup(leg));
    // With three groups in the order, a leg of the second ranks 1, one of an unlisted group 3, and
    // a last resort of the second 101. The 100 puts last resorts behind the rest as long as the
    // order has fewer than 100 groups.
    return (place < 0 ? request.fp.length : place) + (lastResort.has(leg.tag) ? 100 : 0);
  };
  const all = [...sk6Legs(request), ...request.ps.map((entry) => protocolLeg(entry, request.lineIP))];
  const wanted = all.filter(({ tag }) => !request.ds.includes(tag));
  // If every leg is switched off, all are kept, so the node does not end up without a way out. The
  // sort is stable: legs of equal rank stay in build order, SK6 first.
  return [...(wanted.length > 0 ? wanted : all)].sort((a, b) => rank(a) - rank(b));
}
