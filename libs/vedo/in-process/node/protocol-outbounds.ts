import { HYSTERIA2_OUTBOUND_TYPE, REALITY_PROTOCOL_TYPE, TROJAN_OUTBOUND_TYPE } from '@/settings/engine';
import { asList, asRecord, asText, type JsonRecord } from '@/utils/common/check';
import { textList, trimmed, whenTrue } from '../../profile/config-values';
import { isValidEndpoint, normalizeEndpointAddress, normalizePortNumber } from '../../profile/endpoint';
import { hysteria2Tuning, normalizeProtocolAlpn } from '../../profile/protocols';
import { hasServerField, type Outbound } from '../outbound';
import type { Random } from '../sources';
import { fingerprintFor, utls, type FingerprintMap } from '../tls';
import { multiplex } from './multiplex';

const AMNEZIAWG_OUTBOUND_TYPE = 'amneziawg';

interface Choices {
  lineIP: string;
  fingerprintMap: FingerprintMap;
  fragmentsTrojan: boolean;
  random: Random;
}

type Members = JsonRecord & { type: string };

const addressOf = (entry: JsonRecord, { lineIP }: Choices) => ({
  server: normalizeEndpointAddress(entry.server ?? entry.domain ?? entry.host) ?? lineIP,
  server_port: normalizePortNumber(entry.port, 0),
});

const greeting = (type: string, { fingerprintMap, random }: Choices) =>
  utls(fingerprintFor(type, fingerprintMap, random));

function passwordLeg(type: string, entry: JsonRecord, choices: Choices, moreTls?: JsonRecord): Members {
  const tls = {
    enabled: true,
    server_name: trimmed(entry.sni),
    alpn: normalizeProtocolAlpn(entry.alpn, type),
    ...moreTls,
  };
  return { type, ...addressOf(entry, choices), password: asText(entry.password), tls };
}

function trojanLeg(entry: JsonRecord, choices: Choices): Members {
  const tls = { utls: greeting(TROJAN_OUTBOUND_TYPE, choices), record_fragment: whenTrue(choices.fragmentsTrojan) };
  return { ...passwordLeg(TROJAN_OUTBOUND_TYPE, entry, choices, tls), tcp_fast_open: true };
}

/** One leg for each site that the server can pass for. */
function realityLegs(entry: JsonRecord, choices: Choices): Members[] {
  const listed = textList(entry.serverNames);
  const names = listed.length > 0 ? listed : [trimmed(asRecord(entry.dest)?.server) ?? trimmed(entry.sni)];
  const reality = { enabled: true, public_key: trimmed(entry.public_key), short_id: trimmed(entry.short_id) };
  return names.map((server_name) => ({
    type: 'vless',
    ...addressOf(entry, choices),
    uuid: trimmed(entry.uuid),
    flow: trimmed(entry.flow),
    tls: { enabled: true, server_name, utls: greeting(REALITY_PROTOCOL_TYPE, choices), reality },
  }));
}

function legsOf(entry: JsonRecord, choices: Choices): Members[] {
  switch (trimmed(entry.type)) {
    case TROJAN_OUTBOUND_TYPE:
      return [trojanLeg(entry, choices)];
    case HYSTERIA2_OUTBOUND_TYPE:
      return [{ ...passwordLeg(HYSTERIA2_OUTBOUND_TYPE, entry, choices), ...hysteria2Tuning(entry) }];
    case REALITY_PROTOCOL_TYPE:
      return realityLegs(entry, choices);
    case AMNEZIAWG_OUTBOUND_TYPE: {
      const keys = { local_addresses: textList(entry.local_addresses), private_key: trimmed(entry.private_key) };
      return [{ type: AMNEZIAWG_OUTBOUND_TYPE, ...keys, peers: asList(entry.peers) }];
    }
    default:
      return [];
  }
}

/** The outbounds of a node's protocol list, complete or not. */
export function buildProtocolOutbounds(protocols: readonly JsonRecord[], choices: Choices): Outbound[] {
  const outbounds = protocols.flatMap((entry, at) =>
    legsOf(entry, choices).map((members, index) => {
      const tag = `${trimmed(entry.tag) ?? 'proto'}-${at + 1}${index > 0 ? `-d${index}` : ''}`;
      return { ...members, tag, connect_timeout: '15s' };
    }),
  );
  const firstReality = outbounds.find(({ type }) => type === 'vless');
  return outbounds.map((outbound) => (outbound === firstReality ? { ...outbound, multiplex: multiplex() } : outbound));
}

const allGiven = (...values: unknown[]) => values.every((value) => asText(value) !== null);

export function isValidProtocolOutbound(outbound: Outbound): boolean {
  if (!hasServerField(outbound)) {
    const { peers, local_addresses, private_key } = outbound;
    return asList(peers).length > 0 && asList(local_addresses).length > 0 && allGiven(private_key);
  }
  const { type, server, server_port, password, uuid, tls } = outbound;
  if (!isValidEndpoint(server, server_port) || !allGiven(tls?.server_name)) return false;
  if (type === TROJAN_OUTBOUND_TYPE || type === HYSTERIA2_OUTBOUND_TYPE) return allGiven(password);
  const reality = asRecord(tls?.reality);
  return type === 'vless' && allGiven(uuid, reality?.public_key, reality?.short_id);
}
