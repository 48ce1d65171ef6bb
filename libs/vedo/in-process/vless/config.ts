import { WORKER_PLATFORM_SUFFIX } from '@/settings/in-process-profile';
import { asFiniteNumber, asList, asRecord, textOrEmpty } from '@/utils/common/check';
import { parseNodeConfig } from '../../profile/config-values';
import { isValidServerName } from '../../profile/endpoint';
import { compactFingerprintMap } from '../../profile/fingerprints';
import { parseRecordFragmentConfig } from '../../profile/record-fragment';
import { compactVlessConfig, preferredEndpointList, type PreferredEndpoint } from '../../profile/vless';
import { buildEchOptions } from '../tls';

/** What a VLESS node or worker says of itself; the defaults where its text is no configuration. */
export function readVlessConfig(configJson: unknown) {
  const config = parseNodeConfig(configJson);
  return {
    ...compactVlessConfig(config),
    rateLimitMbps: asFiniteNumber(config.rateLimitMbps) ?? 0,
    fingerprintMap: compactFingerprintMap(config.fingerprintMap),
    ech: buildEchOptions(config.ech, config.region),
    recordFragment: parseRecordFragmentConfig(config.recordFragment)?.applyToVlessFb === true,
    carrierKillSwitch: config.carrierCmDnsOverride !== false,
    carrierDohBlocklist: config.carrierDohBlocklist,
  };
}

export type VlessConfig = ReturnType<typeof readVlessConfig>;

export interface Worker {
  ip: unknown;
  port: unknown;
  config: VlessConfig;
}

export const readWorkers = (rows: unknown): Worker[] =>
  asList(rows).map((element) => {
    const { ip, port, config } = asRecord(element) ?? {};
    return { ip, port, config: readVlessConfig(config) };
  });

const isOnWorkerPlatform = (host: string) => host.toLowerCase().endsWith(WORKER_PLATFORM_SUFFIX);

/** Puts a domain of the service's own in the place of the worker platform's; null where there is none. */
export function sanitizeWorkersDevHost(wsHost: string, sni: string, backupDomains: readonly string[]) {
  if (![wsHost, sni].some(isOnWorkerPlatform)) return { wsHost, sni, replaced: false, reason: 'no-change' };
  const custom = backupDomains.find((domain) => domain !== '' && !isOnWorkerPlatform(domain));
  if (custom === undefined) return null;
  const swap = (host: string) => (isOnWorkerPlatform(host) ? custom : host);
  return { wsHost: swap(wsHost), sni: swap(sni), replaced: true, reason: 'swapped' };
}

/** The candidates that can be dialled; without one, the node's own address. */
export function sanitizePreferredEndpoints(candidates: unknown, address: unknown, port: unknown): PreferredEndpoint[] {
  const kept = preferredEndpointList(candidates);
  return kept.length > 0 ? kept : preferredEndpointList([{ address, port }]);
}

export const hasValidVlessIdentity = (uuid: unknown, wsHost: string, sni: string): boolean =>
  textOrEmpty(uuid).trim() !== '' && [sni, wsHost].some((name) => isValidServerName(name));

export const candidatesOf = ({ config }: Worker, overridePreferredIPs: unknown): readonly unknown[] =>
  asList(overridePreferredIPs).length > 0 ? asList(overridePreferredIPs) : config.preferredIPs;

/** A worker as it is dialled, or null when its host cannot be used. It still may lack an identity or an endpoint. */
export function prepareWorker(worker: Worker, overridePreferredIPs: unknown) {
  const { config, ip, port } = worker;
  const host = sanitizeWorkersDevHost(config.wsHost, config.sni, config.backupDomains);
  if (!host) return null;
  const endpoints = sanitizePreferredEndpoints(candidatesOf(worker, overridePreferredIPs), ip, port);
  const isUsable = endpoints.length > 0 && hasValidVlessIdentity(config.uuid, host.wsHost, host.sni);
  return { ...config, ...host, endpoints, isUsable };
}

export type PreparedWorker = NonNullable<ReturnType<typeof prepareWorker>>;
