import { GOOGLE_EGRESS_URLTEST_GROUP, MAIN_URLTEST_GROUP } from '@/settings/engine';
import { GOOGLE_EGRESS_DOMAINS, IN_REGION_RULE_SETS } from '@/settings/in-process-profile';
import type { JsonRecord } from '@/utils/common/check';
import { blockedFor } from '../carrier';
import { controlPlaneHosts, DNS_PROXY_TAG } from './dns';
import { DIRECT_TAG, hasEgress, when, type EngineOptions } from './options';

const EGRESS_RANGES_TAG = 'google-egress-cidrs';
const REJECT = { action: 'reject' };

/** An app that asks its carrier's encrypted resolver would get forged answers past the profile's own resolution. */
function carrierDohRules({ carrierDohBlocklist: list }: EngineOptions): JsonRecord[] {
  if (!list?.enabled) return [];
  const { cidrs, ports, fqdns } = blockedFor(list.carrierSlug, list.block);
  return [
    ...when(cidrs.length > 0, { ip_cidr: cidrs, port: ports, ...REJECT }),
    ...when(fqdns.length > 0, { domain: fqdns, ...REJECT }),
  ];
}

function egressRouting(options: EngineOptions): { rules: JsonRecord[]; ruleSets: JsonRecord[] } {
  if (!hasEgress(options)) return { rules: [], ruleSets: [] };
  const outbound = GOOGLE_EGRESS_URLTEST_GROUP;
  const byName = { domain_suffix: GOOGLE_EGRESS_DOMAINS, outbound };
  if (!options.googleEgressCidrs) return { rules: [byName], ruleSets: [] };
  const source = { ...options.googleEgressCidrs, download_detour: MAIN_URLTEST_GROUP };
  return {
    rules: [byName, { rule_set: [EGRESS_RANGES_TAG], outbound }],
    ruleSets: [{ type: 'remote', tag: EGRESS_RANGES_TAG, ...source }],
  };
}

/** The first rule that matches decides; what none takes goes through the tunnel. */
export function routeSection(options: EngineOptions) {
  const { ruleRouting = true, autoDetectInterface = true, rejectQuicDomains = [], srsCacheDir } = options;
  const hosts = controlPlaneHosts(options);
  const inRegion = when(ruleRouting, ...Object.values(IN_REGION_RULE_SETS));
  const egress = egressRouting(options);
  const rules: JsonRecord[] = [
    { action: 'sniff' },
    { protocol: 'dns', action: 'hijack-dns' },
    ...when(hosts.length > 0, { domain: hosts, outbound: DIRECT_TAG }),
    ...carrierDohRules(options),
    { ip_is_private: true, outbound: DIRECT_TAG },
    ...when(rejectQuicDomains.length > 0, { domain_suffix: rejectQuicDomains, network: 'udp', port: 443, ...REJECT }),
    ...egress.rules,
    ...when(ruleRouting, { rule_set: inRegion, outbound: DIRECT_TAG }),
  ];
  return {
    rules,
    rule_set: [
      ...inRegion.map((tag) => ({ type: 'local', tag, path: `${srsCacheDir}/${tag}.srs` })),
      ...egress.ruleSets,
    ],
    // The legs' own hosts have to be resolved before there is a tunnel.
    default_domain_resolver: DNS_PROXY_TAG,
    auto_detect_interface: autoDetectInterface,
    final: MAIN_URLTEST_GROUP,
  };
}
