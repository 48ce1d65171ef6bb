import { DEFAULT_CN_ANYCAST_BLOCKLIST, DEFAULT_REJECT_QUIC_DOMAINS } from '@/settings/engine';
import { asFiniteNumber, asRecord, textOrEmpty, type JsonRecord } from '@/utils/common/check';
import { getLastCarrierSnapshot } from '@/utils/telemetry/carrier';
import { dialable, normalizePortNumber, normalizeWsPath, serverName } from './endpoint';
import { textList, trimmed } from './records';

/** The relay before the node. A configuration that does not speak of one leaves it on. */
export function compactRelayConfig(config: JsonRecord) {
  const relay = asRecord(config.cdnRelay) ?? {};
  const isEnabled = relay.enabled !== false;
  const { domain, port, wsPort, wsPath } = {
    domain: relay.domain ?? config.cdnDomain,
    port: relay.port ?? config.cdnPort,
    wsPort: relay.wsPort ?? config.sk6WsPort ?? config.wsPort,
    wsPath: relay.wsPath ?? config.sk6WsPath ?? config.wsPath,
  };
  const cdnPort = normalizePortNumber(isEnabled ? port : null, 443);
  const cdnDomain = (isEnabled && dialable(domain, cdnPort)) || undefined;
  const relayOnly = config.relayOnly === true || relay.relayOnly === true;
  const originHidden = config.originHidden === true || relay.originHidden === true;
  const allowDirect = config.allowDirect !== false && relay.allowDirect !== false;
  return {
    cdnDomain,
    wsToken: cdnDomain && trimmed(relay.wsToken),
    cdnPort,
    sk6WsPort: normalizePortNumber(isEnabled ? wsPort : null, 80),
    sk6WsPath: normalizeWsPath(isEnabled ? wsPath : null),
    relayOnly,
    originHidden,
    allowDirect,
    suppressDirectSk6: relayOnly || originHidden || !allowDirect,
    hasSk6Ws: isEnabled && (cdnDomain !== undefined || Boolean(wsPort)),
  };
}

export function compactAnytlsConfig(config: JsonRecord) {
  const anytls = asRecord(config.anytls) ?? {};
  const port = normalizePortNumber(anytls.port, 0);
  const domain = dialable(anytls.domain, port);
  const password = trimmed(anytls.password);
  if (anytls.enabled !== true || !domain || !password) return undefined;

  const innerServer = trimmed(anytls.innerServer);
  const innerPort = normalizePortNumber(anytls.innerPort, 0);
  const innerToken = trimmed(anytls.innerToken);
  const inner = innerServer && innerPort && innerToken ? { innerServer, innerPort, innerToken } : {};
  return { domain, port, password, sni: serverName(anytls.sni) ?? undefined, ...inner };
}

export function compactAmneziawgConfig(config: JsonRecord) {
  const aw = asRecord(config.aw) ?? {};
  const pk = trimmed(aw.publicKey);
  const po = normalizePortNumber(aw.port, 51_820);
  const ep = dialable(aw.endpoint, po);
  if (aw.enabled !== true || !pk || !ep) return undefined;
  const mtu = Math.floor(asFiniteNumber(aw.mtu) ?? 0);
  return { pk, ep, po, psk: trimmed(aw.presharedKey), mtu: mtu >= 1280 && mtu <= 1500 ? mtu : undefined };
}

export function compactOdohConfig(config: JsonRecord) {
  const odoh = asRecord(config.odoh) ?? {};
  const [pu, tu] = [trimmed(odoh.proxyUrl), trimmed(odoh.targetUrl)];
  const isUsable = odoh.enabled === true && pu?.startsWith('https://') && tu?.startsWith('https://');
  return isUsable ? { en: true, pu, tu } : undefined;
}

export function parseRejectQuicDomains(list: unknown): readonly string[] {
  const domains = textList(list);
  return domains.length > 0 ? domains : DEFAULT_REJECT_QUIC_DOMAINS;
}

const FINGERPRINT_KEYS = ['sk6', 'sk6-ws', 'shadowtls', 'anytls', 'trojan', 'vless', 'vless-reality', 'hysteria2'];
const FINGERPRINTS = ['chrome', 'firefox', 'safari', 'edge', '360', 'qq', 'ios', 'android', 'random', 'randomized'];

/** Which browser's TLS greeting each protocol imitates. */
export function compactFingerprintMap(map: unknown): Record<string, string> {
  const entries = Object.entries(asRecord(map) ?? {}).flatMap(([key, value]): [string, string][] => {
    const fingerprint = trimmed(value)?.toLowerCase() ?? '';
    return FINGERPRINT_KEYS.includes(key) && FINGERPRINTS.includes(fingerprint) ? [[key, fingerprint]] : [];
  });
  return Object.fromEntries(entries);
}

export const MAINLAND_CARRIERS = ['cn-mobile', 'cn-unicom', 'cn-telecom'];

/** Whether the carrier resets connections to the anycast ranges of a CDN. */
export const isCnAnycastBlockedCarrier = (slug: unknown): boolean => MAINLAND_CARRIERS.includes(textOrEmpty(slug));

/** Ranges to keep away from on a mainland network, or on one that may be one. */
export function compactF1Config() {
  const info = getLastCarrierSnapshot()?.info;
  if (!info) return undefined;
  const slug = textOrEmpty(info.carrierSlug);
  const simState = textOrEmpty(info.simState);
  const countryIso = textOrEmpty(info.networkCountryIso);
  const isMainland = isCnAnycastBlockedCarrier(slug) || (simState === 'absent' && countryIso === 'cn');
  return isMainland ? { slug, cidrs: [...DEFAULT_CN_ANYCAST_BLOCKLIST], simState, countryIso } : undefined;
}
