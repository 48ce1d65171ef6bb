import {
  HYSTERIA2_OUTBOUND_TYPE,
  REALITY_PROTOCOL_TYPE,
  SK6_ANYTLS_TAG,
  SK6_DIRECT_TAG,
  SK6_WS_CDN_TAG,
  TROJAN_OUTBOUND_TYPE,
} from '@/settings/engine';
import { asList, textOrEmpty, type JsonRecord } from '@/utils/common/check';
import { anytlsComposite } from './anytls';
import { cdnRelay } from './cdn-relay';
import { translateFallbackOrder } from './fallback-order';
import { partsOf, recordOf, type AdaptationLog } from './fields';
import { anytlsLeg, hysteria2Leg, realityFlowOf, realityLeg, trojanLeg, type Leg } from './legs';

/** A version 3 ticket in the form from which profiles are built. */
export interface AdaptedTicket {
  server: string;
  serverPort: number;
  /** Empty when the node has no direct way in. */
  token: string;
  hasSk6: boolean;
  nodeConfigJson: string;
  /** What was made of the ticket, for the log. */
  notes: JsonRecord;
}

const toNames = (list: unknown) => asList(list).map(textOrEmpty);

/**
 * Turns the ticket's list of protocol profiles into one base line and a node configuration with
 * the other ways in. A way in that lacks anything is left out, and the notes say so.
 */
export function adaptMemberV3Ticket(ticket: JsonRecord): AdaptedTicket {
  const profiles = asList(ticket['profiles']).map(recordOf);
  const [first] = profiles;
  if (!first) throw new Error('MEMBER_V3_NO_PROFILES');
  const profileOf = (protocol: string) => profiles.find((profile) => profile['protocol'] === protocol);

  const direct = profileOf(SK6_DIRECT_TAG);
  const { server, port: serverPort, token: baseToken } = partsOf(direct ?? first);
  const token = direct ? baseToken : '';
  if (server === '' || serverPort === 0 || (direct && token === '')) {
    throw new Error('MEMBER_V3_DIRECT_PROFILE_INCOMPLETE');
  }

  const log: AdaptationLog = { droppedLegs: [], alpn: [] };
  const withProfile = <T>(protocol: string, adapt: (profile: JsonRecord, log: AdaptationLog) => T): T | null => {
    const profile = profileOf(protocol);
    return profile ? adapt(profile, log) : null;
  };
  const legs: Leg[] = [
    ...(withProfile(REALITY_PROTOCOL_TYPE, realityLeg) ?? []),
    ...(withProfile(TROJAN_OUTBOUND_TYPE, trojanLeg) ?? []),
    ...(withProfile(HYSTERIA2_OUTBOUND_TYPE, hysteria2Leg) ?? []),
  ];
  const composite = withProfile(SK6_ANYTLS_TAG, (profile) => anytlsComposite(profile, direct ? serverPort : null, log));
  const standalone = composite ? [] : (withProfile(SK6_ANYTLS_TAG, anytlsLeg) ?? []);
  legs.push(...standalone);
  const relay = withProfile(SK6_WS_CDN_TAG, cdnRelay);

  const config: JsonRecord = { ...recordOf(ticket['nodeConfigJson']) };
  const order = toNames(config['fallbackPriority']);
  const { known, unknown } = translateFallbackOrder(order);
  if (legs.length > 0) config['protocols'] = legs;
  if (relay) config['cdnRelay'] = relay;
  if (composite) config['anytls'] = composite.entry;
  if (standalone.length > 0 && 'anytls' in config) {
    delete config['anytls'];
    log.droppedLegs.push('nodeConfigJson.anytls(legacy-composite)');
  }
  if (known.length > 0) config['fallbackPriority'] = known;
  else delete config['fallbackPriority'];

  return {
    server,
    serverPort,
    token,
    hasSk6: direct !== undefined,
    nodeConfigJson: JSON.stringify(config),
    notes: {
      protocols: profiles.map(({ protocol }) => textOrEmpty(protocol)),
      fallbackPriorityIn: order,
      fallbackPriorityOut: known,
      unmappedFallback: unknown,
      ...log,
      anytlsTopology: composite ? 'composite' : standalone.length > 0 ? 'standalone' : 'none',
      anytlsInner: composite?.inner ?? 'none',
      realityFlow: realityFlowOf(profileOf(REALITY_PROTOCOL_TYPE)),
      fallbackPrioritySource: known.length > 0 ? 'nodeConfigJson' : 'default',
      fallbackPriorityTopDiffers: toNames(ticket['fallbackPriority']).join() !== order.join(),
      wsCdn: relay ? 'ticket' : profileOf(SK6_WS_CDN_TAG) ? 'dropped' : 'none',
    },
  };
}
