import { errorMessage } from '@/utils/common/check';
import { ConnectionManager, connectionManager } from '@/utils/connection-manager';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';
import { aclAllowVless, isVless, MERGED_VLESS_ID } from '@/utils/nodes/rows';
import { isIsolatedTestInFlight, onIsolatedTest } from '@/utils/diagnostics/isolated-test';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import { asWorkers, nodeParams, userIdOf } from './connect';

/** The backend counts every ticket as a connected device. A running test keeps its place until it ends. */
function givePlaceBack(userId: number, nodeId: number): void {
  const withdraw = () => void connectionManager.withdrawIssuedTicket(userId, nodeId);
  if (!isIsolatedTestInFlight()) return withdraw();
  const stop = onIsolatedTest((moment) => {
    if (moment !== 'ended') return;
    stop();
    withdraw();
  });
}

/** The profile of the row that the user is on or would connect to. */
export async function rowConfig({ store, inputs }: DashboardContext): Promise<string> {
  const accessToken = await tokenManager.getToken();
  if (!accessToken) throw new Error('diagnostic-not-logged-in');
  const { isVpnConnected, connectedRegion, selectedRegion, ipList } = store.get();
  const nodeId = (isVpnConnected ? connectedRegion : null) ?? selectedRegion;
  if (!nodeId) throw new Error('diagnostic-no-node-selected');

  const egressRows = ipList.filter(isVless);
  const preferredIps = await ConnectionManager.getPreferredIPs();
  if (nodeId === MERGED_VLESS_ID) {
    const isAllowed = aclAllowVless(inputs.get().permissions) && egressRows.length > 0;
    if (!isAllowed) throw new Error('diagnostic-no-vless-node');
    return vedo().buildVlessPoolProfile(asWorkers(egressRows), preferredIps);
  }

  const row = ipList.find(({ id }) => id === nodeId);
  if (!row) throw new Error('diagnostic-node-config-missing');
  const userId = await userIdOf(accessToken);
  if (userId === 0) throw new Error('diagnostic-not-logged-in');
  const unrecorded = { startHeartbeat: false, recordConnection: false };
  const ticket = await connectionManager.issueConnectTicket(userId, nodeId, unrecorded).catch((error: unknown) => {
    logApp('warn', '[IsolatedDiagnostic] connect-ticket 簽出失敗', { nodeId, error: errorMessage(error) });
    throw new Error('diagnostic-ticket-issue-failed');
  });
  givePlaceBack(userId, nodeId);
  const { token } = ticket.profileSession;
  return vedo().buildNodeProfile({ ...nodeParams({ row, egressRows }, preferredIps), token });
}
