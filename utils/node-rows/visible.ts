import type { NodeLatencyMap } from '@/utils/node-latency';
import { getPublicNodeDisplayName } from '@/utils/public-node-name';
import { isVless, MERGED_VLESS_ID, type IpListNode } from './rows';

/** The one entry that members see in place of all VLESS rows. */
export interface MergedVlessNode {
  id: typeof MERGED_VLESS_ID;
  name: string;
  region: string;
  nodeType: 'vless';
  mergedVlessIds: readonly number[];
}

/** The rows that a list shows, under the names that members know. */
export function visibleNodes(rows: readonly IpListNode[], allowsVless: boolean): (IpListNode | MergedVlessNode)[] {
  const named = rows.filter((row) => !isVless(row)).map((row) => ({ ...row, name: getPublicNodeDisplayName(row) }));
  const mergedVlessIds = allowsVless ? rows.filter(isVless).map(({ id }) => id) : [];
  if (mergedVlessIds.length === 0) return named;
  return [...named, { id: MERGED_VLESS_ID, name: '海外加速', region: '', nodeType: 'vless', mergedVlessIds }];
}

/** The measured distances, with that of the nearest VLESS row for the merged entry. */
export function listLatencyMap(
  measured: NodeLatencyMap,
  rows: readonly IpListNode[],
  allowsVless: boolean,
): NodeLatencyMap {
  const vless = allowsVless ? rows.filter(isVless) : [];
  if (vless.length === 0 || Object.keys(measured).length === 0) return measured;
  const readings = vless.flatMap(({ id }) => measured[id] ?? []);
  const known = readings.flatMap(({ latency }) => latency ?? []);
  const latency = known.length > 0 ? Math.min(...known) : null;
  const measuring = latency === null && readings.some((reading) => reading.measuring);
  return { ...measured, [MERGED_VLESS_ID]: { latency, measuring } };
}
