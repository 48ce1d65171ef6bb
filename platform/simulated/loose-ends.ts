/**
 * Checks that the names inside a profile resolve. It collects the tags that outbounds, DNS servers
 * and rule sets bear, and the names by which entries and rules refer to them, then compares the
 * two per kind. The findings form one ordered list, of which the caller gets the first.
 */
interface Entry {
  tag?: string;
  detour?: string;
  download_detour?: string;
  /** The members of a group. */
  outbounds?: readonly string[];
}

interface Rule {
  outbound?: string;
  server?: string;
  rule_set?: string | readonly string[];
  rules?: readonly Rule[];
}

/** A profile, as far as its parts name each other. */
export interface LinkedDocument {
  outbounds?: readonly Entry[];
  dns?: { servers?: readonly Entry[]; rules?: readonly Rule[]; final?: string };
  route?: { rules?: readonly Rule[]; rule_set?: readonly Entry[]; final?: string; default_domain_resolver?: string };
}

/**
 * Lists a rule before the rules nested in it, at any depth; absent rules count as none, which ends
 * the recursion.
 */
const withNested = (rules: readonly Rule[] = []): Rule[] => rules.flatMap((rule) => [rule, ...withNested(rule.rules)]);

function looseEnds(kind: string, entries: readonly Entry[], named: readonly (string | undefined)[]): string[] {
  const tags = entries.map(({ tag }) => tag);
  return [
    ...tags.filter((tag, at) => tags.indexOf(tag) < at).map((tag) => `duplicate ${kind} tag: ${tag}`),
    ...named.filter((tag) => tag !== undefined && !tags.includes(tag)).map((tag) => `${kind} not found: ${tag}`),
  ];
}

/** Why a profile does not hold together: a tag twice, an empty group, or a name that nothing bears. */
export function firstLooseEnd({ outbounds = [], dns = {}, route = {} }: LinkedDocument): string | undefined {
  const { servers = [] } = dns;
  const { rule_set: ruleSets = [] } = route;
  const rules = [...withNested(route.rules), ...withNested(dns.rules)];
  // DNS servers and rule sets reach out through outbounds too, so their detours must name one.
  const namedOutbounds = [
    ...[...outbounds, ...servers, ...ruleSets].flatMap((one) => [
      one.detour,
      one.download_detour,
      ...(one.outbounds ?? []),
    ]),
    ...rules.map(({ outbound }) => outbound),
  ];
  const namedServers = [dns.final, route.default_domain_resolver, ...rules.map(({ server }) => server)];
  // The order decides which message wins when several things are wrong; without findings, index 0
  // gives undefined.
  return [
    ...outbounds.filter((one) => one.outbounds?.length === 0).map(({ tag }) => `empty group: ${tag}`),
    ...looseEnds('outbound', outbounds, namedOutbounds),
    ...looseEnds('dns server', servers, namedServers),
    ...looseEnds(
      'rule set',
      ruleSets,
      rules.flatMap(({ rule_set = [] }) => rule_set),
    ),
  ][0];
}
