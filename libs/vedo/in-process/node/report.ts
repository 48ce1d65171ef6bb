import { CARRIER_DNS_OVERRIDE_DOMAINS } from '@/settings/in-process-profile';
import { asRecord, type JsonRecord } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { orNothing, trimmed } from '../../profile/config-values';
import type { NodeRequestInput } from '../../profile/envelope';
import {
  blockedFor,
  carrierFields,
  overrideLine,
  resolveCarrierSnapshotForProfileBuild,
  type carrierOptions,
} from '../carrier';
import { failOpen } from '../fail-open';
import { isRealityOutbound, tagsOf, type Outbound } from '../outbound';
import { buildEchFallbackEntry, ROTATED_FINGERPRINTS } from '../tls';
import type { Drops } from './drops';
import { lastResortNames, type Legs } from './legs';
import type { NodeSettings } from './read-node';

const NONE = 'n/a';

function fingerprintOf(outbound: Outbound | undefined): string {
  return trimmed(asRecord(outbound?.tls?.utls)?.fingerprint) ?? NONE;
}

function tellFingerprints({ slots, chains, protocolOutbounds }: Legs): void {
  const reality = protocolOutbounds.filter(isRealityOutbound).map((leg) => `${leg.tag}=${fingerprintOf(leg)}`);
  logApp('info', '[cfg] TLS fingerprint rotation (Agent-16)', {
    sk6Direct: fingerprintOf(slots.direct),
    sk6Anytls: fingerprintOf(slots.anytls),
    sk6Stls: NONE,
    anytlsOut: fingerprintOf(chains[0]?.transport),
    shadowtlsOut: NONE,
    reality: reality.join(',') || NONE,
    poolSize: ROTATED_FINGERPRINTS.length,
    pool: ROTATED_FINGERPRINTS.join(','),
  });
}

/** What the log and the markers learn of one build. None of it changes the profile, and none of it is a secret. */
export function createReport({ lineIP, port, nodeType }: NodeRequestInput, config: JsonRecord) {
  const { nodeId, brand } = config;

  function tellEntry(node: NodeSettings): void {
    const { protocols, disabled } = node;
    const lastResortCount = lastResortNames(node).length;
    logApp('info', '[cfg][task261] easyConfig entry diagnostic', {
      nodeId,
      nodeType,
      lineIP,
      protocolCount: protocols.length,
      protocolTags: protocols.map(({ tag }) => trimmed(tag)),
      normalProtocolCount: protocols.length - lastResortCount,
      lastResortCount,
      disabledSubOutbounds: [...disabled.sk6Family],
      disabledProtocolTags: disabled.protocolTags,
      fallbackPriority: node.fallbackPriority,
      schemaVersion: config._schema ?? 'unknown',
      manifestSchemaVersion: config.manifestSchemaVersion ?? 'unknown',
      hasUrltestConfig: orNothing(node.options.urltestConfig) !== undefined,
      hasRouteFinalMode: config.routeFinalMode !== undefined,
      hasAnytls: asRecord(config.anytls)?.enabled === true,
      hasShadowtls: false,
      hasCdnDomain: node.relay.cdnDomain !== undefined,
    });
  }

  function tellSummary(node: NodeSettings, { lastResort }: Legs, drops: Drops, pool: readonly Outbound[]): void {
    const { treatAsCn, fallbackPriority } = node;
    const protocolCount = node.protocols.length;
    const tagsByReason = {
      disableSubOutbounds: [...drops.disabledSk6],
      disableProtocolTags: node.disabled.protocolTags,
      cellularDropList: node.dropList,
      lastResortPriority: [...lastResort.sk6],
      lastResortPriorityProtocol: tagsOf(lastResort.outbounds),
    };
    fireMarker('sprint23-s23b-treatcn-apply', { treatAsCn, protocolCount, nodeId });
    logApp('info', '[ec] summary', {
      nodeId,
      brand,
      treatAsCn,
      protocolCount,
      dropReasons: Object.entries(tagsByReason).flatMap(([reason, tags]) => tags.map((tag) => ({ tag, reason }))),
      dropListGate: drops.dropListGate,
      generatedOutbounds: tagsOf(pool),
      fallbackPriority,
      lineIP,
      nodeType,
    });
  }

  return {
    read(node: NodeSettings): void {
      failOpen('[cfg][task261] entry diagnostic log build fail (fail-open)', undefined, () => tellEntry(node));
      const fallback = buildEchFallbackEntry(config.echFallback);
      if (!fallback) return;
      logApp('info', '[cfg] echFallback (BO P0-4 contract)', {
        enabled: fallback.enabled,
        preWarmCount: fallback.preWarmTransportTags.length,
        disableOnDoubleFail: fallback.disableEchOnDoubleFail,
      });
    },

    begun({ relay: { cdnDomain, relayOnly, originHidden } }: NodeSettings, tokenLength: number): void {
      const data = { lineIP, port, tokenLength, platform: 'android', cdnDomain, relayOnly, originHidden };
      logApp('info', '[cfg] 開始生成配置', data);
    },

    mode({ relay: { cdnDomain } }: NodeSettings, isLocal: boolean): void {
      const line = isLocal ? '[cfg] 使用 Global 模式 + URLTest fallback' : '[cfg] 使用 Smart 模式 + URLTest fallback';
      logApp('info', line, { isIPAddress: /^[\d.]+$|:/.test(lineIP), isLocal, server: lineIP, port, cdnDomain });
    },

    built(legs: Legs): void {
      const { enabled, domain, port: anytlsPort, password, sni } = asRecord(config.anytls) ?? {};
      if (enabled === true && legs.chains.length === 0) {
        const data = { domain, port: anytlsPort, hasPassword: trimmed(password) !== undefined, sni };
        logApp('warn', '[cfg] 忽略不完整的 AnyTLS fallback 配置', data);
      }
      tellFingerprints(legs);
    },

    chosen(...outcome: Parameters<typeof tellSummary>): void {
      failOpen('[ec] summary build fail (fail-open)', undefined, () => tellSummary(...outcome));
    },

    excluded(routeExcludeAddress: readonly string[] = []): void {
      logApp('info', '[cfg] TUN route excludes 已設置', { count: routeExcludeAddress.length, routeExcludeAddress });
    },

    carrier({ decision, options }: ReturnType<typeof carrierOptions>, boKillSwitch: boolean): void {
      const { enabled, reason, matchedCarrierSlug: carrierSlug } = decision;
      const domainCount = enabled ? CARRIER_DNS_OVERRIDE_DOMAINS.length : 0;
      logApp('info', overrideLine(decision), { reason, domainCount, boKillSwitch, nodeId });
      if (!enabled) {
        const isUnread = reason === 'noCarrierSnapshot';
        const fields = { result: 'skipped', reason, ...carrierFields(resolveCarrierSnapshotForProfileBuild()) };
        return fireMarker(isUnread ? 'sprint28-w4-w3b-skip-snapshot-null' : 'sprint28-w4-w3b-skip-not-cn', fields);
      }
      const { cidrs, ports, fqdns } = blockedFor(carrierSlug, options.carrierDohBlocklist.block);
      const blocked = {
        carrierSlug,
        cidrsBlocked: cidrs.length,
        portsBlocked: ports.length,
        fqdnsBlocked: fqdns.length,
      };
      logApp('info', '[CarrierDohBlock] applied', { ...blocked, nodeId });
      fireMarker('emit-carrier-doh-blocklist-fired', blocked);
      const blockedHosts = cidrs.length + fqdns.length;
      fireMarker('sprint27-a8-carrier-doh-blocked-applied', { carrier: carrierSlug, blockedHosts });
      fireMarker('sprint28-w4-w3b-applied', { result: 'applied', reason, carrierSlug });
    },
  };
}
