import { isVless, MERGED_VLESS_ID } from '@/utils/nodes/rows';
import type { DashboardState } from '../../state';

/** The row that probes and tests name. The merged entry has its first one stand for it, as at the backend. */
export function testedNodeId({ isVpnConnected, connectedRegion, selectedRegion, ipList }: DashboardState): number | null {
  const regionId = isVpnConnected ? connectedRegion : selectedRegion;
  return (regionId === MERGED_VLESS_ID ? ipList.find(isVless)?.id : regionId) || null;
}
