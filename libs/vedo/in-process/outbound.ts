import { HYSTERIA2_OUTBOUND_TYPE } from '@/settings/engine';
import { asRecord, type JsonRecord } from '@/utils/common/check';

/** One way out, as the engine reads it. A member that is `undefined` is left out of the profile's text. */
export interface Outbound extends JsonRecord {
  type: string;
  tag: string;
  server?: string | undefined;
  /** The outbound that this one goes through. */
  detour?: string | undefined;
  tls?: JsonRecord | undefined;
}

export const isRealityOutbound = ({ type, tls }: Outbound): boolean =>
  type === 'vless' && asRecord(tls?.reality)?.enabled === true;

export const isHysteria2Outbound = ({ type }: Outbound): boolean => type === HYSTERIA2_OUTBOUND_TYPE;

export const hasServerField = (outbound: Outbound): outbound is Outbound & { server: string } =>
  typeof outbound.server === 'string';

export const tagsOf = (entries: readonly { tag: string }[]): string[] => entries.map(({ tag }) => tag);

export const serversOf = (outbounds: readonly Outbound[]): string[] =>
  outbounds.filter(hasServerField).map(({ server }) => server);

/** The engine refuses a tag that stands twice. The first keeps it; the next get "-2", "-3" and so on. */
export function withOwnTags<T extends { tag: string }>(
  entries: readonly T[],
  alreadyTaken: readonly string[] = [],
): T[] {
  const taken = new Set(alreadyTaken);
  return entries.map((entry) => {
    let { tag } = entry;
    for (let number = 2; taken.has(tag); number++) tag = `${entry.tag}-${number}`;
    taken.add(tag);
    return { ...entry, tag };
  });
}
