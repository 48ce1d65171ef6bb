import { DEFAULT_FALLBACK_PRIORITY, MAIN_URLTEST_GROUP, REALITY_PROTOCOL_TYPE } from '@/settings/engine';
import { asList, asRecord, asText, parseJson } from '@/utils/common/check';
import { mapTagToProtocolFamily } from '@/utils/tunnel/outbound-tags';
import { configContainsProfileToken, parseProfileConfig, replaceProfileToken } from '@/utils/tunnel/profile-token';
import { AUTO_PROTOCOL_SWITCH_ESCALATION_TAG } from '../decisions';
import type { EngineProfile, ReemitWish } from '../types';

/** The one name under which a protocol, or any of its legs, is looked for in a pool. */
export function normalizeForceProtocolToPoolTag(name: string): string {
  const tag = name.trim();
  const family = mapTagToProtocolFamily(tag);
  if (tag === REALITY_PROTOCOL_TYPE || family === 'vless-reality') return 'reality';
  return family === 'vless' ? AUTO_PROTOCOL_SWITCH_ESCALATION_TAG : tag;
}

/** The legs that the profile's way out chooses from, in their order. */
export function readPool(profile: EngineProfile): string[] {
  const outbounds = asList(asRecord(parseProfileConfig(profile))?.outbounds).map(asRecord);
  const group = outbounds.find((outbound) => outbound?.tag === MAIN_URLTEST_GROUP);
  return asList(group?.outbounds).flatMap((tag) =>
    typeof tag === 'string' ? normalizeForceProtocolToPoolTag(tag) : [],
  );
}

/** A node's configuration with the protocol first. Its URL-test plan goes, since that would decide the order. */
export function withForcedProtocol(nodeConfigJson: string | null, { forceProtocol, disabledTags }: ReemitWish): string {
  const { urltestPlan, fallbackPriority, disableSubOutbounds, ...rest } =
    asRecord(parseJson(nodeConfigJson ?? '')) ?? {};
  const planned = asList(asRecord(urltestPlan)?.protocols).flatMap((entry) => asText(asRecord(entry)?.tag) ?? []);
  const order = [planned, asList(fallbackPriority)].find((list) => list.length > 0) ?? DEFAULT_FALLBACK_PRIORITY;
  return JSON.stringify({
    ...rest,
    fallbackPriority: [...new Set([forceProtocol.trim(), ...order])],
    disableSubOutbounds: [...new Set([...asList(disableSubOutbounds), ...disabledTags])],
  });
}

const textOf = (profile: EngineProfile): string => (typeof profile === 'string' ? profile : JSON.stringify(profile));

export const measureProfileBytes = (profile: EngineProfile): number => textOf(profile).length;

const withoutTicket = (profile: EngineProfile): string =>
  textOf(configContainsProfileToken(profile) ? replaceProfileToken(profile, 'ticket') : profile);

export const differsBeyondTicket = (one: EngineProfile, other: EngineProfile): boolean =>
  withoutTicket(one) !== withoutTicket(other);
