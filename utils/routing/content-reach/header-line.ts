/*
 * Sums up the routing mode and the site lists in one log line. The builder merges the two
 * snapshots, and the formatter turns them into name=value pairs, adding only the bundle constant.
 */
import { VPN93_RULE_DATA_FP } from '@/settings/content-reach';
import { BRAND_FEATURES } from '@/utils/brand';
import { getConnectionModeSnapshot, type ConnectionModeSnapshot } from '@/utils/routing/mode';
import { getLivestreamHeaderSnapshot, type LivestreamHeaderSnapshot } from './snapshot';

export function formatConnModeHeaderLine(fields: ConnectionModeSnapshot & LivestreamHeaderSnapshot): string {
  // Key order is print order, and the test matches the whole line. A version of 0 still prints as
  // 0, as only a missing value becomes "none".
  const named = {
    preferred: fields.preferred,
    effective: fields.effective ?? 'none',
    bundle: VPN93_RULE_DATA_FP,
    lsdv: fields.version ?? 'none',
    lsdsrc: fields.source,
    lsdn: fields.count,
    lsdh: fields.hash,
    fssrc: fields.fiveSource,
    fsn: fields.fiveCount,
    fsh: fields.fiveHash,
    corr: fields.attemptId ?? 'none',
  };
  return ['[ConnMode]', ...Object.entries(named).map(([name, value]) => `${name}=${value}`)].join(' ');
}

/** The line that leads the app log of a report, or null for a brand without the choice of mode. */
export function buildConnModeHeaderLine(): string | null {
  if (!BRAND_FEATURES.connectionMode) return null;
  return formatConnModeHeaderLine({ ...getConnectionModeSnapshot(), ...getLivestreamHeaderSnapshot() });
}
