import { logApp } from '@/utils/logger';
import { trimmed } from '../../profile/config-values';
import { isHysteria2Outbound, isRealityOutbound, tagsOf, withOwnTags, type Outbound } from '../outbound';
import type { Random } from '../sources';
import { isSk6Name } from './drop-filters';
import type { Drops } from './drops';
import { orderFallbacks } from './pool-order';
import { buildProtocolOutbounds, isValidProtocolOutbound } from './protocol-outbounds';
import { anytlsChains, directLeg, type Origin } from './sk6-legs';
import { demote, setLastResortAside, type Slots } from './slots';
import type { Node } from './user-choices';

/** The names under which a node's protocol list keeps legs back as a last resort. */
export const lastResortNames = ({ protocols }: Pick<Node, 'protocols'>): string[] =>
  protocols.flatMap(({ priority, tag }) => (trimmed(priority) === 'last-resort' ? (trimmed(tag) ?? []) : []));

function validProtocolOutbounds(node: Node, lineIP: string, random: Random): Outbound[] {
  const { protocols, fingerprintMap, recordFragment } = node;
  const fragmentsTrojan = recordFragment?.applyToTrojan === true;
  const built = buildProtocolOutbounds(protocols, { lineIP, fingerprintMap, fragmentsTrojan, random });
  const valid = built.filter(isValidProtocolOutbound);
  const counts = { total: built.length, kept: valid.length };
  if (counts.kept < counts.total) logApp('warn', '[cfg] 忽略不完整的動態協議 fallback 候選', counts);
  return valid;
}

function lastResortOf(node: Node, protocolOutbounds: readonly Outbound[]) {
  const names = [...new Set(lastResortNames(node))];
  const bases = names.filter((name) => !isSk6Name(name));
  const sk6 = new Set(names.filter(isSk6Name));
  const outbounds = protocolOutbounds.filter(({ tag }) => bases.some((base) => `${tag}-`.startsWith(`${base}-`)));
  if (names.length > 0) {
    logApp('info', '[cfg][task233] last-resort priority 套用', {
      lastResortSk6Tags: [...sk6],
      lastResortProtocolOutboundTags: tagsOf(outbounds),
      lastResortProtocolBaseTags: bases,
    });
  }
  return { sk6, outbounds };
}

/** Every leg that the node could have. */
export function buildLegs(origin: Origin, wsCdn: Outbound | undefined, node: Node, random: Random) {
  const chains = anytlsChains(origin, node, random);
  const direct = node.relay.suppressDirectSk6 ? undefined : directLeg(origin);
  const slots: Slots = { direct, wsCdn, anytls: chains[0]?.leg };
  const chainTags = chains.flatMap(({ leg, transport }) => [leg.tag, transport.tag]);
  const protocolOutbounds = withOwnTags(validProtocolOutbounds(node, origin.lineIP, random), chainTags);
  return { slots, chains, protocolOutbounds, lastResort: lastResortOf(node, protocolOutbounds) };
}

export type Legs = ReturnType<typeof buildLegs>;

/** Those that the profile gets: the pool in its order, the legs that stand aside, and the transports of both. */
export function chooseLegs(legs: Legs, drops: Drops, fallbackPriority: readonly string[]) {
  const candidates = legs.protocolOutbounds.filter((outbound) => !legs.lastResort.outbounds.includes(outbound));
  const kept = (isOfKind: (outbound: Outbound) => boolean) => candidates.filter(isOfKind).filter(drops.protocolFilter);
  const reality = kept(isRealityOutbound);
  const later = [...kept(isHysteria2Outbound), ...kept((one) => !isRealityOutbound(one) && !isHysteria2Outbound(one))];

  const hasProtocolLegs = reality.length + later.length > 0;
  const { slots, aside } = setLastResortAside(
    demote(legs.slots, drops.disabledSk6),
    legs.lastResort.sk6,
    hasProtocolLegs,
  );
  const paths = slots.anytls ? legs.chains.filter((_, at) => at === 0 || drops.anytlsPathFilter(at + 1)) : [];
  const unordered = [slots.direct, slots.wsCdn, ...reality, ...paths.map(({ leg }) => leg), ...later];
  return {
    pool: orderFallbacks(
      unordered.filter((leg) => leg !== undefined),
      fallbackPriority,
    ),
    lastResortOutbounds: [...aside, ...legs.lastResort.outbounds],
    chained: legs.chains.filter(({ leg }) => slots.anytls || aside.includes(leg)).map(({ transport }) => transport),
  };
}
