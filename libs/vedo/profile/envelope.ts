import { asRecord, asTrimmedText, errorMessage, type JsonRecord } from '@/utils/common/check';
import { extractClientPermissions } from '@/utils/credentials/jwt';
import { logApp } from '@/utils/logger';
import { compactConnectionModeFields, type ConnectionModeRequest } from '@/utils/routing/mode';
import { compactAmneziawgConfig } from './amneziawg';
import { compactAnytlsConfig } from './anytls';
import { orNothing, parseNodeConfig, textList } from './config-values';
import { parseGoogleEgressTiers } from './egress-tiers';
import { normalizeUrltestUrl } from './endpoint';
import { validateNativeEnvelope } from './envelope-schema';
import { fallbackToLegacy, normalizeFallbackPriority } from './fallback-order';
import { compactFingerprintMap } from './fingerprints';
import { compactF1Config } from './mainland-network';
import { compactOdohConfig } from './oblivious-dns';
import { compactProtocolConfigs, filterProtocolConfigsByPermission, type ProtocolEntry } from './protocols';
import { compactRecordFragmentConfig, parseRecordFragmentConfig } from './record-fragment';
import { parseRejectQuicDomains } from './reject-quic';
import { compactRelayConfig } from './relay';
import { assertSk6ProfileToken } from './token';
import { compactUrltestConfig } from './urltest';
import { compactVlessConfig, compactVlessWorkers } from './vless';

/** One node as a connect road knows it. */
export interface NodeRequestInput {
  lineIP: string;
  port: number;
  token?: string | null;
  /** The service's configuration of the node, as text. */
  nodeConfigJson?: string | null;
  nodeType?: string | null;
  /** Rows {ip, port, config} of worker nodes. */
  vlessWorkers?: readonly unknown[] | null;
  /** Endpoints {address, port}, handed on as they are. */
  overridePreferredIPs?: readonly unknown[] | null;
  connectionMode?: ConnectionModeRequest | null;
  /** Resolves the names of this tunnel in place of the usual leg. */
  dnsFinalLeg?: string | null;
  /** Leaves out the legs with an egress of their own. */
  withoutEgress?: boolean;
}

/** The members of a profile request that speak of its node. */
export type NativeNodeEnvelope = JsonRecord;

function allowedProtocols(config: JsonRecord, token: string | null | undefined): readonly ProtocolEntry[] {
  const entries = compactProtocolConfigs(config.protocols);
  try {
    const { nodeId, brand } = config;
    return filterProtocolConfigsByPermission(entries, extractClientPermissions(token), { nodeId, brand });
  } catch (error) {
    // The service refuses a leg that the plan does not allow, so a fault here must not stop the member.
    logApp('warn', '[ACL] native-envelope permission filter failed (fail-open)', { error: errorMessage(error) });
    return entries;
  }
}

/** Experiments that the node's egress tiers switch on. */
function experimentFlags(config: JsonRecord) {
  const tiers = parseGoogleEgressTiers(config.googleEgressTiers);
  return orNothing({
    vlessFbGoogleVideoRouteExperiment: tiers?.vlessFbGooglevideoRouteExperiment,
    videoEscapeHatchAS61112: tiers?.videoEscapeHatchAS61112,
    googleEgressCleanAs61112: tiers?.googleEgressCleanAs61112,
    tgRouteAudit: tiers?.tgRouteAudit,
  });
}

const recordFragment = (config: JsonRecord) =>
  compactRecordFragmentConfig(parseRecordFragmentConfig(config.recordFragment));

function vlessEnvelope(input: NodeRequestInput, config: JsonRecord): NativeNodeEnvelope {
  return {
    lineIP: input.lineIP,
    port: input.port,
    token: input.token ?? undefined,
    nodeType: 'vless',
    vc: compactVlessConfig(config),
    fpm: compactFingerprintMap(config.fingerprintMap),
    rf: recordFragment(config),
    dfl: input.dnsFinalLeg ?? undefined,
    overridePreferredIPs: input.overridePreferredIPs ?? [],
  };
}

function nodeEnvelope(input: NodeRequestInput, config: JsonRecord): NativeNodeEnvelope {
  const token = asTrimmedText(input.token) === null ? '' : assertSk6ProfileToken(input.token);
  const ps = allowedProtocols(config, input.token);
  const { fp } = fallbackToLegacy(config.urltestPlan, config.fallbackPriority, normalizeFallbackPriority);
  if (asRecord(config.shadowtls)?.enabled === true) {
    logApp('warn', '[cfg][w2-2b] shadowtls.enabled=true on wire but client sunset (suppressed st envelope)', {
      boEmittedShadowtls: true,
      clientSunset: 'sprint26-w2-2b',
    });
  }
  return {
    lineIP: input.lineIP,
    port: input.port,
    token,
    nodeType: input.nodeType ?? '',
    fp,
    relay: compactRelayConfig(config),
    urltestUrl: normalizeUrltestUrl(config.urltestUrl ?? config.urltestProbeUrl) ?? undefined,
    at: compactAnytlsConfig(config),
    aw: compactAmneziawgConfig(config),
    ps,
    ds: textList(config.disableSubOutbounds),
    ut: compactUrltestConfig(config, input.withoutEgress),
    da: {},
    od: compactOdohConfig(config),
    fpm: compactFingerprintMap(config.fingerprintMap),
    vw: compactVlessWorkers(input.vlessWorkers ?? []),
    rf: recordFragment(config),
    f1: compactF1Config(),
    dfl: input.dnsFinalLeg ?? undefined,
    rqd: parseRejectQuicDomains(config.rejectQuicDomains),
    ...compactConnectionModeFields(input.connectionMode),
    flags: experimentFlags(config),
    overridePreferredIPs: input.overridePreferredIPs ?? [],
  };
}

/** Whether the node's profile takes part in the video-route experiment. */
export const joinsVideoRouteExperiment = ({ nodeConfigJson }: Pick<NodeRequestInput, 'nodeConfigJson'>): boolean =>
  experimentFlags(parseNodeConfig(nodeConfigJson))?.vlessFbGoogleVideoRouteExperiment === true;

/**
 * What the native builder needs of a node, member by member in the order it reads them.
 * Malformed configuration is left out or replaced by a default; only a token of the wrong
 * kind stops the build.
 */
export function buildCompactNativeNodeRequest(input: NodeRequestInput): NativeNodeEnvelope {
  const config = parseNodeConfig(input.nodeConfigJson);
  const envelope = input.nodeType === 'vless' ? vlessEnvelope(input, config) : nodeEnvelope(input, config);
  return validateNativeEnvelope(envelope);
}
