import {
  ANYTLS_OUTBOUND_TYPE,
  HYSTERIA2_OUTBOUND_TYPE,
  REALITY_PROTOCOL_TYPE,
  SK6_ANYTLS_TAG,
  TROJAN_OUTBOUND_TYPE,
} from '@/settings/engine';
import { asList, textOrEmpty, type JsonRecord } from '@/utils/common/check';
import { partsOf, trimmedOf, type AdaptationLog } from './fields';

const ALLOWED_FLOW = 'xtls-rprx-vision';

/** A leg of the node's configuration. */
export type Leg = JsonRecord & { port: number };

/** The leg when it has all that it needs. What is missing is never guessed. */
function complete(protocol: string, leg: Leg, needed: readonly string[], log: AdaptationLog): Leg[] {
  const missing = needed.filter((name) => trimmedOf(leg[name]) === '');
  if (leg.port === 0) missing.push('port');
  if (missing.length === 0) return [leg];
  log.droppedLegs.push(`${protocol}(missing:${missing.join('+')})`);
  return [];
}

/** Application protocols, which come as a list or as a text with commas. */
function alpnOf(protocol: string, value: unknown, log: AdaptationLog): { alpn?: string[] } {
  const texts = typeof value === 'string' ? [value] : asList(value).map(textOrEmpty);
  const names = texts.flatMap((text) => text.split(',')).map((name) => name.trim());
  const alpn = [...new Set(names.filter((name) => name !== ''))];
  if (alpn.length === 0) return {};
  log.alpn.push(`${protocol}[${alpn.length}]=${alpn.join('|')}`);
  return { alpn };
}

type RealityFlow = 'allowed' | 'not-allowed' | 'missing' | 'none';

export function realityFlowOf(profile: JsonRecord | undefined): RealityFlow {
  if (!profile) return 'none';
  const flow = trimmedOf(partsOf(profile).params['flow']);
  if (flow === '') return 'missing';
  return flow === ALLOWED_FLOW ? 'allowed' : 'not-allowed';
}

export function realityLeg(profile: JsonRecord, log: AdaptationLog): Leg[] {
  const type = REALITY_PROTOCOL_TYPE;
  const flow = realityFlowOf(profile);
  if (flow !== 'allowed') {
    log.droppedLegs.push(`${type}(flow:${flow})`);
    return [];
  }
  const { server, port, auth, params, sni } = partsOf(profile);
  const keys = { public_key: textOrEmpty(params['publicKey']), short_id: textOrEmpty(params['shortId']) };
  const leg = { type, tag: type, server, port, uuid: textOrEmpty(auth['uuid']), sni, ...keys, flow: ALLOWED_FLOW };
  return complete(type, leg, ['server', 'uuid', 'sni', 'public_key', 'short_id'], log);
}

/** A leg that is entered with a password under a TLS name, as all but one kind are. */
function passwordLeg(type: string, profile: JsonRecord): Leg {
  const { server, port, auth, sni } = partsOf(profile);
  return { type, tag: type, server, port, password: textOrEmpty(auth['password']), sni };
}

const PASSWORD_LEG_NEEDS = ['server', 'password', 'sni'];

export function trojanLeg(profile: JsonRecord, log: AdaptationLog): Leg[] {
  const type = TROJAN_OUTBOUND_TYPE;
  const leg = { ...passwordLeg(type, profile), ...alpnOf(type, partsOf(profile).params['alpn'], log) };
  return complete(type, leg, PASSWORD_LEG_NEEDS, log);
}

export function anytlsLeg(profile: JsonRecord, log: AdaptationLog): Leg[] {
  return complete(SK6_ANYTLS_TAG, passwordLeg(ANYTLS_OUTBOUND_TYPE, profile), PASSWORD_LEG_NEEDS, log);
}

export function hysteria2Leg(profile: JsonRecord, log: AdaptationLog): Leg[] {
  const type = HYSTERIA2_OUTBOUND_TYPE;
  const { auth, params } = partsOf(profile);
  const { productionProof, productionVisible } = profile;
  const obfs = { type: textOrEmpty(params['obfuscationType']), password: trimmedOf(auth['obfuscationPassword']) };
  const isObfuscated = obfs.type.trim() !== '' && obfs.password !== '';
  const leg = {
    ...passwordLeg(type, profile),
    ...alpnOf(type, params['alpn'], log),
    ...(isObfuscated && { obfs }),
    ...(productionProof !== undefined && { productionProof }),
    ...(productionVisible !== undefined && { productionVisible }),
  };
  if (!isObfuscated) log.droppedLegs.push(`${type}.obfs`);
  return complete(type, leg, PASSWORD_LEG_NEEDS, log);
}
