import { DIAGNOSTIC_PROTOCOL_IDS, MAIN_URLTEST_GROUP, SK6_OUTBOUND_TYPE } from '@/settings/engine';
import { firstLooseEnd, type LinkedDocument } from './loose-ends';
import { nativeError } from './native-error';
import type { Outbound } from './profile-legs';
import { readToken, type TicketStub } from './ticket';

/** One way out of a loaded profile. */
export interface Leg {
  /** The URL-test group; null for the single outbound of a profile that has none. */
  group: string | null;
  tag: string;
  type: string;
  host: string;
}

/** Never the profile itself: it holds the ticket, and this record lies readable in the browser. */
export interface LoadedProfile {
  legs: readonly Leg[];
  nodeAddress: string;
  ticket: TicketStub | null;
}

type Entry = Outbound & { outbounds?: readonly string[]; server?: string; tls?: { reality?: object } };

interface EngineDocument extends LinkedDocument {
  outbounds?: Entry[];
}

const UNPARSABLE = 'sing_box_parse_config_error';

export const isIpAddress = (host: string) => /^[\d.]+$|:/.test(host);

function parse(profileText: string): EngineDocument | null {
  try {
    return JSON.parse(profileText) as EngineDocument | null;
  } catch {
    return null;
  }
}

/** An outbound that stands alone bears the route's tag. It is still the leg of its protocol. */
function protocolOf({ type, tls }: Entry): string {
  if (type === SK6_OUTBOUND_TYPE) return DIAGNOSTIC_PROTOCOL_IDS.sk6Direct;
  if (type !== 'vless') return type;
  return tls?.reality ? DIAGNOSTIC_PROTOCOL_IDS.vlessReality : DIAGNOSTIC_PROTOCOL_IDS.vlessFb;
}

const legOf = ({ type, server }: Entry, tag: string, group: string | null): Leg => ({
  group,
  tag,
  type,
  host: server ?? tag,
});

function legsOf(entry: Entry, all: readonly Entry[]): Leg[] {
  if (!entry.outbounds) return [legOf(entry, protocolOf(entry), null)];
  return entry.outbounds.flatMap((tag) => all.filter((one) => one.tag === tag).map((one) => legOf(one, tag, entry.tag)));
}

/** Reads a profile as the engine does when it is loaded, and refuses what the engine would refuse. */
export function readProfile(profileText: string): LoadedProfile {
  if (profileText.trim() === '') throw nativeError('config_empty');
  const profile = parse(profileText) ?? {};
  const { outbounds, route } = profile;
  if (!Array.isArray(outbounds)) throw nativeError(UNPARSABLE);
  const final = outbounds.find(({ tag }) => tag === (route?.final ?? MAIN_URLTEST_GROUP));
  if (!final) throw nativeError('default_outbound_not_found');
  const looseEnd = firstLooseEnd(profile);
  if (looseEnd) throw nativeError({ errorReason: UNPARSABLE, message: looseEnd });
  const main = legsOf(final, outbounds);
  const otherGroups = outbounds.filter((one) => one !== final && one.type === 'urltest');
  return {
    legs: [...main, ...otherGroups.flatMap((group) => legsOf(group, outbounds))],
    nodeAddress: (main.find(({ host }) => isIpAddress(host)) ?? main[0])?.host ?? '',
    ticket: outbounds.map(({ token }) => readToken(token)).find((ticket) => ticket !== null) ?? null,
  };
}
