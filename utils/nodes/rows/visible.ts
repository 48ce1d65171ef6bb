import type { ClientPermissions } from '@/utils/credentials/jwt';
import { logApp } from '@/utils/logger';
import type { NodeLatencyMap } from '@/utils/nodes/latency';
import { getPublicNodeDisplayName } from '@/utils/nodes/public-name';
import { isVless, MERGED_VLESS_ID, MERGED_VLESS_NAME, type IpListNode } from './rows';

/** The one entry that members see in place of all VLESS rows. */
export interface MergedVlessNode {
  id: typeof MERGED_VLESS_ID;
  name: string;
  region: string;
  nodeType: 'vless';
  mergedVlessIds: readonly number[];
}

export type VisibleNode = IpListNode | MergedVlessNode;

/** The row behind an entry; the merged entry has none. */
export const rowOf = (node: VisibleNode | null): IpListNode | null => (node && 'config' in node ? node : null);

/** Only a plain "no" of the member's plan hides the VLESS rows. */
export const aclAllowVless = ({ canAccessVless }: ClientPermissions): boolean => canAccessVless !== false;

const allowedVlessRows = (rows: readonly IpListNode[], permissions: ClientPermissions) =>
  aclAllowVless(permissions) ? rows.filter(isVless) : [];

/** The backend should not list what the plan does not allow; the support wants to know when it does. */
export function noteHiddenVlessRows(rows: readonly IpListNode[], permissions: ClientPermissions): void {
  const vlessNodeCount = rows.filter(isVless).length;
  if (aclAllowVless(permissions) || vlessNodeCount === 0) return;
  const { canAccessVless, tier, allowedBrands } = permissions;
  logApp('warn', '[ACL] BO returned vless nodes but tier denies — hiding from UI', {
    reason: 'tier_denies_vless_but_bo_emitted',
    permissions: { canAccessVless },
    tier,
    allowedBrands,
    vlessNodeCount,
    hint: 'BO emit pipeline may be incorrect (vpn_tier.canAccessVless or JWT claim)',
  });
}

/** The rows that a list shows, under the names that members know. */
export function visibleNodes(rows: readonly IpListNode[], permissions: ClientPermissions): VisibleNode[] {
  const named = rows.filter((row) => !isVless(row)).map((row) => ({ ...row, name: getPublicNodeDisplayName(row) }));
  const mergedVlessIds = allowedVlessRows(rows, permissions).map(({ id }) => id);
  if (mergedVlessIds.length === 0) return named;
  return [...named, { id: MERGED_VLESS_ID, name: MERGED_VLESS_NAME, region: '', nodeType: 'vless', mergedVlessIds }];
}

/** The measured distances, with that of the nearest VLESS row for the merged entry. */
export function listLatencyMap(
  measured: NodeLatencyMap,
  rows: readonly IpListNode[],
  permissions: ClientPermissions,
): NodeLatencyMap {
  const vless = allowedVlessRows(rows, permissions);
  if (vless.length === 0 || Object.keys(measured).length === 0) return measured;
  const readings = vless.flatMap(({ id }) => measured[id] ?? []);
  const known = readings.flatMap(({ latency }) => latency ?? []);
  const latency = known.length > 0 ? Math.min(...known) : null;
  const measuring = latency === null && readings.some((reading) => reading.measuring);
  return { ...measured, [MERGED_VLESS_ID]: { latency, measuring } };
}
