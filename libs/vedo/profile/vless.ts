import { asList, asRecord, textOrEmpty, type JsonRecord } from '@/utils/common/check';
import { orNothing, parseNodeConfig, textList, trimmed } from './config-values';
import {
  dialable,
  isLoopbackEndpointAddress,
  normalizeEndpointAddress,
  normalizePortNumber,
  normalizeUrltestUrl,
  normalizeWsPath,
  serverName,
} from './endpoint';
import { compactFingerprintMap } from './fingerprints';

export interface PreferredEndpoint {
  address: string;
  port: number;
}

/** The endpoints of a list that can be dialled, without repeats. */
export function preferredEndpointList(list: unknown): PreferredEndpoint[] {
  const endpoints = new Map<string, PreferredEndpoint>();
  for (const element of asList(list)) {
    const row = asRecord(element) ?? {};
    const port = normalizePortNumber(row.port, 0);
    const address = dialable(row.address, port, { allowLoopback: isLoopbackEndpointAddress(row.address) });
    const key = `${address} ${port}`;
    if (address !== null && !endpoints.has(key)) endpoints.set(key, { address, port });
  }
  return [...endpoints.values()];
}

function preferredEndpoints({ preferredIPs, preferredIP, preferredPort }: JsonRecord): PreferredEndpoint[] {
  const list = preferredEndpointList(preferredIPs);
  if (list.length > 0) return list;
  return preferredEndpointList([{ address: preferredIP, port: normalizePortNumber(preferredPort, 443) }]);
}

export function compactVlessConfig(config: JsonRecord) {
  const wsHost = serverName(config.wsHost) ?? '';
  return {
    uuid: textOrEmpty(config.uuid),
    wsPath: normalizeWsPath(config.wsPath),
    wsHost,
    sni: serverName(config.sni) ?? wsHost,
    preferredIPs: preferredEndpoints(config),
    backupDomains: textList(config.backupDomains)
      .map(serverName)
      .filter((domain) => domain !== null),
    rateLimitMbps: normalizePortNumber(config.rateLimitMbps, undefined),
    urltestUrl: normalizeUrltestUrl(config.urltestUrl ?? config.urltestProbeUrl) ?? undefined,
  };
}

/** The caller's rows {ip, port, config}, each with its own configuration text; none is dropped. */
export function compactVlessWorkers(rows: readonly unknown[]) {
  return rows.map((element) => {
    const row = asRecord(element) ?? {};
    const config = parseNodeConfig(row.config);
    const provider = trimmed(row.cdnProvider ?? config.cdnProvider)?.toLowerCase();
    return {
      ip: normalizeEndpointAddress(row.ip) ?? '',
      port: normalizePortNumber(row.port, 0),
      vc: compactVlessConfig(config),
      fpm: orNothing(compactFingerprintMap(config.fingerprintMap)),
      cdnProvider: provider === 'cf' || provider === 'fastly' ? provider : undefined,
    };
  });
}
