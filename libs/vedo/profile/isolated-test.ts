import {
  DIAGNOSTIC_PROTOCOL_IDS,
  GOOGLE_EGRESS_URLTEST_GROUP,
  HYSTERIA2_OUTBOUND_TYPE,
  MAIN_URLTEST_GROUP,
  SK6_DIRECT_TAG,
  TROJAN_OUTBOUND_TYPE,
} from '@/settings/engine';
import { asRecord, isRecord, parseJson, textOrEmpty, type JsonRecord } from '@/utils/common/check';
import type { DiagnosticProtocolId, IsolatedConfig, ResolvedConfig } from '@/utils/tunnel/engine';
import { nativeAnswer } from '../native-answer';

const failure = (reason: string) => ({ ok: false, reason }) as const;
const records = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);
const texts = (value: unknown): string[] => [value].flat().filter((text): text is string => typeof text === 'string');

const MATCHES: Record<DiagnosticProtocolId, (outbound: JsonRecord) => boolean> = {
  [DIAGNOSTIC_PROTOCOL_IDS.sk6Direct]: ({ tag }) => tag === SK6_DIRECT_TAG,
  [DIAGNOSTIC_PROTOCOL_IDS.vlessReality]: ({ type, tls }) =>
    type === 'vless' && asRecord(asRecord(tls)?.reality)?.enabled === true,
  [DIAGNOSTIC_PROTOCOL_IDS.trojan]: ({ type }) => type === TROJAN_OUTBOUND_TYPE,
  [DIAGNOSTIC_PROTOCOL_IDS.hysteria2]: ({ type }) => type === HYSTERIA2_OUTBOUND_TYPE,
  [DIAGNOSTIC_PROTOCOL_IDS.vlessFb]: ({ tag }) => textOrEmpty(tag).startsWith(DIAGNOSTIC_PROTOCOL_IDS.vlessFb),
};

/** The outbounds that carry a member's traffic. Egress legs serve single destinations and say little. */
function mainOutbounds(config: JsonRecord): JsonRecord[] {
  const outbounds = records(config.outbounds);
  const egress = outbounds.find(({ tag }) => tag === GOOGLE_EGRESS_URLTEST_GROUP);
  const excluded = new Set([GOOGLE_EGRESS_URLTEST_GROUP, ...texts(egress?.outbounds)]);
  return outbounds.filter(({ tag }) => !excluded.has(textOrEmpty(tag)));
}

/** The protocols that a parsed engine profile offers, or null when it is none. */
export function listAvailableDiagnosticProtocols(config: unknown): DiagnosticProtocolId[] | null {
  const profile = asRecord(config);
  if (!Array.isArray(profile?.outbounds)) return null;
  const outbounds = mainOutbounds(profile);
  return Object.values(DIAGNOSTIC_PROTOCOL_IDS).filter((id) => outbounds.some(MATCHES[id]));
}

/** Turns a parsed profile, a profile text or a request to the native builder into a parsed profile. */
export async function resolveBaseConfigToConfigObject(
  base: unknown,
  { nativeProfileBuilder }: { nativeProfileBuilder: (request: string) => Promise<unknown> },
): Promise<ResolvedConfig> {
  const given = typeof base === 'string' ? parseJson(base) : base;
  if (typeof base === 'string' && given === null) return failure('string-payload-unsupported');
  let config = asRecord(given);
  if (typeof config?.kind === 'string') {
    try {
      const request = typeof base === 'string' ? base : JSON.stringify(base);
      const answer = await nativeAnswer(nativeProfileBuilder(request), 'profile build');
      config = asRecord(parseJson(textOrEmpty(answer)));
    } catch {
      // The builder's own error may quote the request, which holds the member's ticket.
      return failure('native-build-failed');
    }
    if (!config) return failure('native-build-failed');
  }
  return config && Array.isArray(config.outbounds) ? { ok: true, config } : failure('base-config-invalid');
}

/** The outbounds through which another one goes, nearest first. */
function detoursOf({ detour }: JsonRecord, others: readonly JsonRecord[]): JsonRecord[] {
  const next = others.find(({ tag }) => tag !== undefined && tag === detour);
  const rest = others.filter((one) => one !== next);
  return next ? [next, ...detoursOf(next, rest)] : [];
}

/** Names of the rule sets that rules use, nested rules included. */
function ruleSetsOf(rules: readonly JsonRecord[]): string[] {
  return rules.flatMap((rule) => [...texts(rule.rule_set), ...ruleSetsOf(records(rule.rules))]);
}

/** Cuts a node's engine profile down to one protocol, so that it can be tested on its own. */
export function buildIsolatedDiagnosticConfig(config: JsonRecord, protocol: string): IsolatedConfig {
  const id = Object.values(DIAGNOSTIC_PROTOCOL_IDS).find((known) => known === protocol);
  const outbounds = records(config.outbounds);
  if (outbounds.length === 0) return failure('base-config-invalid');
  const selected = id && mainOutbounds(config).find(MATCHES[id]);
  if (!selected) return failure('no-matching-outbound');

  const route = asRecord(config.route) ?? {};
  const dns = asRecord(config.dns);
  const final = textOrEmpty(route.final) || MAIN_URLTEST_GROUP;
  const kept = [
    { ...selected, tag: final },
    ...detoursOf(
      selected,
      outbounds.filter((one) => one !== selected),
    ),
    ...outbounds.filter(({ type }) => type === 'direct'),
  ];
  const keptTags = new Set<unknown>(kept.map(({ tag }) => tag));
  const isKept = (tag: unknown) => tag === undefined || keptTags.has(tag);

  const rules = records(route.rules).filter(({ outbound }) => isKept(outbound));
  const used = new Set(ruleSetsOf([...rules, ...records(dns?.rules)]));
  const ruleSets = records(route.rule_set);
  const isUsed = ({ tag }: JsonRecord) => used.has(textOrEmpty(tag));
  const keptSets = ruleSets.filter(isUsed);
  const tagsOf = (sets: readonly JsonRecord[]) => sets.map(({ tag }) => textOrEmpty(tag));
  // A resolver behind a removed leg is asked through the tested one.
  const servers = records(dns?.servers).map((server) =>
    isKept(server.detour) ? server : { ...server, detour: final },
  );
  return {
    ok: true,
    config: {
      ...config,
      ...(dns && { dns: { ...dns, ...(servers.length > 0 && { servers }) } }),
      outbounds: kept,
      route: { ...route, rules, rule_set: keptSets, final },
    },
    selectedOutboundTag: textOrEmpty(selected.tag),
    selectedOutboundType: textOrEmpty(selected.type),
    keptRuleSetTags: tagsOf(keptSets),
    droppedRuleSetTags: tagsOf(ruleSets.filter((set) => !isUsed(set))),
  };
}
