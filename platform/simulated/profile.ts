/*
 * Builds the engine's JSON document from a checked request: legs come from the node or the pool,
 * get unique tags, and are put behind URL test groups that the DNS servers and the routes refer to
 * by tag. Every reference must find its target, so groups, rules and rule sets are left out
 * together when nothing needs them.
 */
import {
  ANYTLS_TRANSPORT_TAG,
  DNS_FINAL_LEG_TAGS,
  GOOGLE_EGRESS_URLTEST_GROUP,
  MAIN_URLTEST_GROUP,
} from '@/settings/engine';
import { egressLegs, nodeLegs, poolLegs, transports, type Outbound } from './profile-legs';
import { readProfileRequest, type NodeRequest } from './profile-request';

const URLTEST_URL = 'https://connectivity.veltrane.test/generate_204';
const DNS_SERVERS = ['dns_proxy', ...DNS_FINAL_LEG_TAGS].map((tag) => ({ tag, detour: MAIN_URLTEST_GROUP }));

/**
 * A group without legs yields nothing at all, not an empty group, which the engine refuses. An
 * undefined `url` or `intervalMs` falls back to the default, as for a pool.
 */
function group(tag: string, legs: readonly Outbound[], url = URLTEST_URL, intervalMs = 180_000): Outbound[] {
  if (legs.length === 0) return [];
  const test = { type: 'urltest', tag, outbounds: legs.map((leg) => leg.tag), url, interval: `${intervalMs}ms` };
  return [test, ...legs];
}

/** A node names its own legs, and the engine refuses a tag that stands twice: a later one gets "-2", "-3" and so on. */
function createTagger() {
  const taken = new Set([MAIN_URLTEST_GROUP, GOOGLE_EGRESS_URLTEST_GROUP, ANYTLS_TRANSPORT_TAG, 'direct']);
  return (leg: Outbound): Outbound => {
    let { tag } = leg;
    // Counts up from the leg's first name, not from the last try: "a", "a", "a-2" become "a",
    // "a-2", "a-2-2".
    for (let number = 2; taken.has(tag); number++) tag = `${leg.tag}-${number}`;
    taken.add(tag);
    return { ...leg, tag };
  };
}

function smartRules({ cm, lsd }: NodeRequest): object[] {
  if (cm !== 'smart') return [];
  // These suffixes stand before the rule sets because the first rule that matches decides; behind
  // them, a listed domain that is also in `geosite-cn` would go direct.
  const live = lsd.length > 0 ? [{ domain_suffix: lsd, outbound: MAIN_URLTEST_GROUP }] : [];
  return [...live, { rule_set: ['geosite-cn', 'geoip-cn'], outbound: 'direct' }];
}

function nodeRules(request: NodeRequest, hasEgress: boolean): object[] {
  return [
    ...(request.rqd.length > 0 ? [{ domain_suffix: request.rqd, network: 'udp', port: 443, action: 'reject' }] : []),
    ...(hasEgress ? [{ rule_set: ['geosite-google'], outbound: GOOGLE_EGRESS_URLTEST_GROUP }] : []),
    ...smartRules(request),
  ];
}

/** Turns a profile request into the document that the engine would run. */
export function buildProfile(requestText: string): string {
  const request = readProfileRequest(JSON.parse(requestText));
  const node = request.mode === 'node' ? request : null;
  const legs = request.mode === 'node' ? nodeLegs(request) : poolLegs(request.workers, request.overridePreferredIPs);
  const egress = node ? egressLegs(node) : [];
  // The Google rule depends on there being egress legs; without them its group is missing and the
  // rule would point at nothing.
  const rules = node ? nodeRules(node, egress.length > 0) : [];
  // One tagger serves both groups, and the main legs pass first: if both have "hy2-ge-7", the
  // egress leg becomes "hy2-ge-7-2".
  const withOwnTag = createTagger();
  const ruleSets = ['geosite-cn', 'geoip-cn', 'geosite-google'].filter((tag) => JSON.stringify(rules).includes(tag));
  return JSON.stringify({
    log: { level: request.logLevel },
    dns: { servers: DNS_SERVERS, final: node?.dfl ?? 'dns_proxy' },
    inbounds: [{ type: 'tun', tag: 'tun-in', mtu: 1400, address: ['172.19.0.1/30'] }],
    outbounds: [
      ...group(MAIN_URLTEST_GROUP, legs.map(withOwnTag), node?.urltestUrl, node?.ut.interval_ms),
      ...(node ? transports(node) : []),
      ...group(GOOGLE_EGRESS_URLTEST_GROUP, egress.map(withOwnTag)),
      { type: 'direct', tag: 'direct' },
    ],
    route: {
      rules,
      rule_set: ruleSets.map((tag) => ({ type: 'local', tag, path: `${request.srs}/${tag}.srs` })),
      final: MAIN_URLTEST_GROUP,
    },
  });
}
