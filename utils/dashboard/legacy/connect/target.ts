import { logApp } from '@/utils/logger';
import { getPublicNodeDisplayName } from '@/utils/nodes/public-name';
import {
  aclAllowVless,
  expectedExitIpsForNode,
  isConnectableNode,
  isVless,
  MERGED_VLESS_ID,
  MERGED_VLESS_NAME,
  pickRegionId,
  softValidationSkipForNode,
  type IpListNode,
} from '@/utils/nodes/rows';
import type { ReconnectMode } from '@/utils/reconnect-manager';
import type { DashboardContext } from '../../context';
import type { Fence } from './fence';

/** The rows that a connect builds from. */
export interface Target {
  isMerged: boolean;
  /** The chosen row; of the merged entry, its first one. */
  row: IpListNode;
  /** The VLESS rows that the user's plan lets him connect to. */
  pool: readonly IpListNode[];
  /** All VLESS rows: they carry Google's traffic on every plan. */
  egressRows: readonly IpListNode[];
}

/** Where the tunnel leads, as the screen, the reports and the supervisor name it. */
export interface Line {
  regionId: number;
  nodeId: number;
  nodeName: string;
  connectionMode: ReconnectMode;
  protocol: 'sk6' | 'vless';
  expectedExitIps: readonly string[];
  softValidationSkip: boolean;
}

export const poolLine = (first: IpListNode): Line => ({
  regionId: MERGED_VLESS_ID,
  nodeId: first.id,
  nodeName: MERGED_VLESS_NAME,
  connectionMode: 'vless_merged',
  protocol: 'vless',
  expectedExitIps: [],
  softValidationSkip: true,
});

export function lineOf({ isMerged, row }: Target): Line {
  const softValidationSkip = softValidationSkipForNode(row);
  if (isMerged) return { ...poolLine(row), softValidationSkip };
  return {
    regionId: row.id,
    nodeId: row.id,
    nodeName: getPublicNodeDisplayName(row),
    connectionMode: isVless(row) ? 'vless_single' : 'sk6',
    protocol: isVless(row) ? 'vless' : 'sk6',
    expectedExitIps: expectedExitIpsForNode(row),
    softValidationSkip,
  };
}

function findTarget({ inputs }: DashboardContext, rows: readonly IpListNode[], regionId: number): Target | null {
  const isMerged = regionId === MERGED_VLESS_ID;
  const egressRows = rows.filter(isVless);
  const pool = aclAllowVless(inputs.get().permissions) ? egressRows : [];
  const row = isMerged ? pool[0] : rows.find(({ id }) => id === regionId);
  return row && isConnectableNode(row) ? { isMerged, row, pool, egressRows } : null;
}

/** Null when there is nothing to connect to; the user has been told then. */
export async function chooseTarget(
  context: DashboardContext,
  fence: Fence,
  selectedRegion: number,
): Promise<Target | null> {
  const { store, inputs, actions } = context;
  if (selectedRegion === MERGED_VLESS_ID && !aclAllowVless(inputs.get().permissions)) {
    const { canAccessVless, tier } = inputs.get().permissions;
    const data = { reason: 'tier_denies_vless_connect_refused', permissions: { canAccessVless }, tier };
    logApp('error', '[ACL] refused merged-VLESS connect — tier denies', data);
    inputs.get().showToast('当前方案不支持此节点，请联系管理员', 'error');
    return null;
  }

  const { ipList } = store.get();
  const listed = findTarget(context, ipList, selectedRegion);
  if (listed && (!listed.isMerged || listed.pool.every(isConnectableNode))) return listed;

  logApp('info', '快取節點僅供顯示，連線前刷新後台節點配置', { selectedRegion, cachedNodeCount: ipList.length });
  const rows = await fence.whileWanted(actions.rows.loadIpListForConnect(selectedRegion));
  const fresh = findTarget(context, rows, pickRegionId(rows, selectedRegion));
  if (fresh) return fresh;
  logApp('error', '未找到可連線的線路', { selectedRegion, ipListLength: rows.length });
  inputs.get().showToast('未选择有效的 VPN 线路', 'error');
  return null;
}
