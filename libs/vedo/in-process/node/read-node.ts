import { HYSTERIA2_OUTBOUND_TYPE } from '@/settings/engine';
import { asList, asRecord, isRecord, type JsonRecord } from '@/utils/common/check';
import { applyAmneziawgUserClaims, extractAmneziawgClaims, extractClientPermissions } from '@/utils/credentials/jwt';
import { logApp } from '@/utils/logger';
import { compactAnytlsConfig } from '../../profile/anytls';
import { trimmed } from '../../profile/config-values';
import { normalizePortNumber, normalizeUrltestUrl } from '../../profile/endpoint';
import { normalizeFallbackPriority } from '../../profile/fallback-order';
import { compactFingerprintMap } from '../../profile/fingerprints';
import { admitHysteria2, filterProtocolConfigsByPermission } from '../../profile/protocols';
import { parseRecordFragmentConfig } from '../../profile/record-fragment';
import { parseRejectQuicDomains } from '../../profile/reject-quic';
import { compactRelayConfig } from '../../profile/relay';
import { parseUrltestTuning } from '../../profile/urltest';
import {
  applyDnsTransportOrder,
  buildDnsTransportEntries,
  buildOdohServerConfig,
  parseDisabledDohProviders,
} from '../dns-options';
import { failOpen } from '../fail-open';
import { buildEchOptions } from '../tls';
import { parseBackupDomainEntries } from './backup-domains';
import { parseCellularDropList, parseDisableSubOutbounds } from './drop-filters';
import { parseExperimentConfigs } from './experiments';

const MOST_ALTERNATIVE_PORTS = 8;

const filterProtocolConfigsForClient = (list: unknown): JsonRecord[] =>
  asList(list)
    .filter(isRecord)
    .filter((entry) => trimmed(entry.type) !== HYSTERIA2_OUTBOUND_TYPE || admitHysteria2(entry));

function withOwnKeys(protocols: readonly JsonRecord[], token: string): readonly JsonRecord[] {
  const claims = extractAmneziawgClaims(token);
  if (claims.localAddresses === null) return protocols;
  const overlaid = applyAmneziawgUserClaims(protocols, claims).filter(isRecord);
  const data = { addresses: claims.localAddresses, psk: claims.psk === null ? 'none' : 'set' };
  logApp('info', '[amneziawg] per-user claim overlay applied', data);
  return overlaid;
}

/** The protocol entries that this app and this user may use. */
function readProtocols({ protocols, nodeId, brand }: JsonRecord, token: string): readonly JsonRecord[] {
  const published: readonly JsonRecord[] = filterProtocolConfigsForClient(protocols);
  const allowed = failOpen('[ACL] permission filter evaluation failed (fail-open)', published, () =>
    filterProtocolConfigsByPermission(published, extractClientPermissions(token), { nodeId, brand }),
  );
  return failOpen('[amneziawg] per-user claim overlay failed (fail-open)', allowed, () => withOwnKeys(allowed, token));
}

function readAnytls(config: JsonRecord) {
  const transport = compactAnytlsConfig(config);
  if (!transport) return undefined;
  const alternativePorts = asList(asRecord(config.anytls)?.alternativePorts)
    .map((port) => normalizePortNumber(port, transport.port))
    .filter((port) => port !== transport.port)
    .slice(0, MOST_ALTERNATIVE_PORTS);
  const backupDomains = parseBackupDomainEntries(config.backupDomains).map(({ domain }) => domain);
  return { ...transport, alternativePorts, backupDomains, ech: buildEchOptions(config.ech, config.region) };
}

/** What goes into the document as it is read. */
function readOptions(config: JsonRecord) {
  const order = trimmed(config.dnsTransportOrder)?.toLowerCase() ?? 'fixed';
  return {
    urltestUrl: normalizeUrltestUrl(config.urltestUrl ?? config.urltestProbeUrl) ?? undefined,
    urltestConfig: parseUrltestTuning(asRecord(config.urltestConfig) ?? {}),
    disabledDohProviders: parseDisabledDohProviders(config.dnsProviders),
    odohServer: buildOdohServerConfig(config.odoh),
    dnsTransports: applyDnsTransportOrder(buildDnsTransportEntries(config.dnsTransports), order),
    rejectQuicDomains: parseRejectQuicDomains(config.rejectQuicDomains),
  };
}

/** A node's configuration, checked. Whatever is missing or of the wrong kind takes its default. */
export function readNode(config: JsonRecord, token: string) {
  if (asRecord(config.shadowtls)?.enabled === true) {
    logApp('warn', '[cfg][w2-2b] BO emitted shadowtls.enabled=true but client sunset (suppressed outbound)', {
      boEmittedShadowtls: true,
      clientSunset: 'sprint26-w2-2b',
    });
  }
  return {
    relay: compactRelayConfig(config),
    fallbackPriority: normalizeFallbackPriority(config.fallbackPriority),
    anytls: readAnytls(config),
    recordFragment: parseRecordFragmentConfig(config.recordFragment),
    protocols: readProtocols(config, token),
    fingerprintMap: compactFingerprintMap(config.fingerprintMap),
    disabled: parseDisableSubOutbounds(config.disableSubOutbounds),
    experiments: parseExperimentConfigs(config.experiments),
    dropList: parseCellularDropList(config.cellularDropList),
    treatAsCn: config.treatAsCn === true,
    options: readOptions(config),
  };
}

export type NodeSettings = ReturnType<typeof readNode>;
