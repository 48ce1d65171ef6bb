import { ANYTLS_OUTBOUND_TYPE, REALITY_PROTOCOL_TYPE, SK6_DIRECT_TAG } from '@/settings/engine';
import { getUserIdFromToken } from '@/utils/credentials/jwt';
import { logApp } from '@/utils/logger';
import { getCachedNetworkType, isCellularNetwork } from '@/utils/network-state';
import { getColdStartForceHintSync } from '@/utils/protocol-switch';
import { textList } from '../../profile/config-values';
import { failOpen } from '../fail-open';
import { isSk6Name } from './drop-filters';
import { assignVariant, EXPERIMENTS } from './experiments';
import type { NodeSettings } from './read-node';

const GROUP_OF_FORCED = new Map([
  ['vless-reality', REALITY_PROTOCOL_TYPE],
  ['sk6-anytls', ANYTLS_OUTBOUND_TYPE],
]);

function disabling(node: NodeSettings, names: readonly string[]): NodeSettings {
  const sk6Family = new Set([...node.disabled.sk6Family, ...names.filter(isSk6Name)]);
  const protocolTags = [...node.disabled.protocolTags, ...names.filter((name) => !isSk6Name(name))];
  return { ...node, disabled: { sk6Family, protocolTags } };
}

function withCellularExperiment(node: NodeSettings, subject: string): NodeSettings {
  const { experimentId, variant, isControl } = assignVariant(subject, node.experiments.get(EXPERIMENTS.CELL_DIRECT));
  if (isControl || !isCellularNetwork()) return node;
  const data = { experimentId, variant, networkType: getCachedNetworkType() };
  logApp('info', '[cfg][exp] cellular sk6-direct demote 套用', data);
  return disabling(node, [SK6_DIRECT_TAG]);
}

function withForceHint(node: NodeSettings, userId: number, now: number): NodeSettings {
  const hint = getColdStartForceHintSync(userId);
  if (!hint || hint.disabledTags.length === 0) return node;
  const { forceProtocol, disabledTags, ts, ttl_ms: ttlMs } = hint;
  const forced = GROUP_OF_FORCED.get(forceProtocol);
  const fallbackPriority = [...new Set([...(forced ? [forced] : []), ...node.fallbackPriority])];
  logApp('info', '[cfg][task219] cold-start force-fallback hint 套用', {
    userId,
    forceProtocol,
    disabledTags,
    hintAgeMs: now - ts,
    ttlMs,
    newFallbackPriority: fallbackPriority,
  });
  return { ...disabling(node, textList(disabledTags)), fallbackPriority };
}

/** The node as this user is to get it: by his experiments, and by what has lately failed for him. */
export function forUser(general: NodeSettings, token: string, now: number) {
  const userId = Math.max(0, getUserIdFromToken(token) ?? 0);
  const subject = userId > 0 ? String(userId) : '';
  const tried = failOpen('[cfg][exp] cellular demote 評估 fail，跳過(fail-open)', general, () =>
    withCellularExperiment(general, subject),
  );
  const node = failOpen('[cfg][task219] cold-start force-fallback hint 套用 fail (fail-open)', tried, () =>
    withForceHint(tried, userId, now),
  );
  return { ...node, alternativePortsTrial: assignVariant(subject, node.experiments.get(EXPERIMENTS.ANYTLS_ALTPORTS)) };
}

export type Node = ReturnType<typeof forUser>;
