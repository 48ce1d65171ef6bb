/*
 * Counts how the Google-family sites of a run fared, joins the counts with the last resolver rule
 * seen and the session's escape record, and fires all of it as one marker. Status codes and
 * failmodes are tallied separately, so the two can judge the same site differently. The closing
 * class looks at the tunnel first, then at the rule, then at escapes and failures.
 */
import { GOOGLE_SITE_FAMILIES } from '@/settings/content-probe';
import { fireMarker, getA1EscapeSessionMax, getLastA1DomainResolverSnapshot } from '@/utils/fire-marker';
import { isVpnLikelyAliveSync } from '@/utils/probes/native';
import { EXIT_CODES, normalizeSiteFamily, type ContentProbeSiteResult } from '@/utils/probes/records';
import type { Measurements } from '../measure';
import { exitClassOf } from './exit';

/**
 * Severity only ranks the buckets when the worst failure is picked: tls outranks dns, and both
 * outrank a timeout.
 */
const BUCKETS = {
  ok: { severity: 0, exitCode: EXIT_CODES.complete },
  other: { severity: 1, exitCode: EXIT_CODES.connection },
  timeout: { severity: 2, exitCode: EXIT_CODES.timeout },
  recv: { severity: 3, exitCode: EXIT_CODES.receive },
  dns: { severity: 4, exitCode: EXIT_CODES.dns },
  tls: { severity: 5, exitCode: EXIT_CODES.tls },
};

function failmodeToExitBucket(failmode: string): keyof typeof BUCKETS {
  // An answer such as http_503 still proves that the site was reached, so it lands in 'ok' here.
  if (failmode === 'ok' || failmode.startsWith('http_')) return 'ok';
  if (failmode === 'dns_fail') return 'dns';
  if (failmode === 'tls_error') return 'tls';
  if (['timeout', 'timeout_body'].includes(failmode)) return 'timeout';
  return ['reset', 'connect_refused', 'network_failed'].includes(failmode) ? 'recv' : 'other';
}

/** Here only the way to a site counts, not what its page held. */
function tallyFamily(sites: ContentProbeSiteResult[]) {
  const family = sites.filter(({ label }) => GOOGLE_SITE_FAMILIES.includes(normalizeSiteFamily(label)));
  // A site without a status code counts as 0 and therefore as failed.
  const failedCodes = family.map(({ httpCode = 0 }) => httpCode).filter((code) => code < 200 || code > 399);
  const distribution = { ok: 0, dns: 0, tls: 0, recv: 0, timeout: 0, other: 0 };
  let worst = { ...BUCKETS.ok, failmode: 'none' };
  for (const { failmode } of family) {
    const bucket = failmodeToExitBucket(failmode);
    distribution[bucket] += 1;
    // The comparison is strict, so among equals the first stays: 'timeout' followed by
    // 'timeout_body' reports 'timeout'.
    if (BUCKETS[bucket].severity > worst.severity) worst = { ...BUCKETS[bucket], failmode };
  }
  // For example, 204 with 'ok', 503 with 'http_503' and no code with 'dns_fail' give 1 ok and 2
  // failed, worst code 503 and worst failmode 'dns_fail', but a distribution of 2 ok and 1 dns.
  // The 0 in Math.max keeps the worst code at 0 when nothing failed.
  return {
    google_family_probe_count: family.length,
    google_family_ok_count: family.length - failedCodes.length,
    google_family_fail_count: failedCodes.length,
    google_family_worst_http_code: Math.max(0, ...failedCodes),
    google_family_worst_failmode: worst.failmode,
    google_family_worst_exit_code: worst.exitCode,
    google_family_exit_code_dist: distribution,
  };
}

/** Judges whether the profile's rule to resolve the search engine's domains through the tunnel does its work. */
export function fireDohEfficacy(run: Measurements): void {
  const tunnelReady = isVpnLikelyAliveSync();
  const rule = getLastA1DomainResolverSnapshot();
  const { escapeWorst, ipClassWorst, observedCount } = getA1EscapeSessionMax();
  const family = tallyFamily(run.sites);

  function efficacyClass(): string {
    // Comes before the other cases because failures without a tunnel say nothing about the rule.
    if (!tunnelReady) return 'pre_tunnel_noise';
    if (!rule) return 'rule_unobserved';
    const escaped = escapeWorst === 'strong' || escapeWorst === 'strong_wrongowner';
    return escaped || family.google_family_fail_count > 0 ? 'rule_emit_escape_or_fail' : 'rule_emit_clean_ok';
  }

  // 'cache_miss' means that no rule was seen, so a false a1_detour_proxy does mean a rule whose
  // routing lacks 'proxy'.
  fireMarker('sprint54-a1-doh-efficacy', {
    a1_native_marker_fired: rule ? true : 'cache_miss',
    a1_doh_resolver_intent: rule?.dohServerIp ?? 'cache_miss',
    a1_detour_proxy: rule?.ruleRouting.includes('proxy') ?? 'cache_miss',
    a1_rule_routing: rule?.ruleRouting ?? 'cache_miss',
    ...family,
    a1_escape_observed_strength: escapeWorst,
    a1_resolved_ip_class_worst: ipClassWorst,
    a1_escape_observed_count: observedCount,
    pre_vpn_google_baseline: 'unknown',
    a1_load_bearing: false,
    tunnel_ready: tunnelReady,
    exit_ip_class: exitClassOf(run),
    egress_leg: run.throughput.chosenLegTag,
    node_id: run.node.nodeId,
    protocol: run.node.protocol,
    platform: 'android',
    device_class: run.deviceClass,
    a1_efficacy_class: efficacyClass(),
    claim_boundary: 'a1_doh_config_intent_plus_probe_self_not_user_dns_truth',
  });
}
