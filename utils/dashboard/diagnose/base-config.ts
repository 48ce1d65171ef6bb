/*
 * Builds the profile from which a protocol test starts. For a member, the node under test and the
 * routing mode go to the member profile builder. Otherwise the node is looked up in the list, a
 * diagnostic ticket is issued and the engine composes the profile, with a shortcut for the merged
 * node. What is lacking on that second path ends in an error whose message is a fixed
 * "diagnostic-" code.
 */
import { errorMessage } from '@/utils/common/check';
import { getUserIdFromToken } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';
import { buildMemberProfile } from '@/utils/member-connection/connect';
import { MERGED_VLESS_ID } from '@/utils/nodes/rows';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import { sessionRoutingMode, testedNodeId } from '../state';
import type { LaneServices } from './lane-services';

async function memberConfig({ store }: DashboardContext): Promise<string> {
  const state = store.get();
  const nodeId = testedNodeId(state);
  const built = await buildMemberProfile({ nodeId, intent: 'diagnostic' }, { noWait: true }, sessionRoutingMode(state));
  return built.profile;
}

async function rowConfig({ store, inputs }: DashboardContext, lane: LaneServices): Promise<string> {
  const accessToken = await tokenManager.getToken();
  if (!accessToken) throw new Error('diagnostic-not-logged-in');
  const { isVpnConnected, connectedRegion, selectedRegion, ipList } = store.get();
  // The connected node counts only while the tunnel is up: with connectedRegion 2 and
  // selectedRegion 1 the result is 2 when connected and 1 when not.
  const nodeId = (isVpnConnected ? connectedRegion : null) ?? selectedRegion;
  // Tests for any falsy value, so a selectedRegion of 0 means no node just as null does.
  if (!nodeId) throw new Error('diagnostic-no-node-selected');

  const vlessRows = ipList.filter(({ nodeType }) => nodeType === 'vless');
  const vlessWorkers = vlessRows.map(({ ip, port, config }) => ({ ip, port, config }));
  const overridePreferredIPs = lane.getPreferredIPs();
  // Handled ahead of the row lookup, and returned without issuing a ticket here.
  if (nodeId === MERGED_VLESS_ID) {
    // Only an explicit false forbids; an undefined permission lets the member through. An empty
    // list of workers ends in the same error.
    const isAllowed = inputs.get().permissions.canAccessVless !== false && vlessWorkers.length > 0;
    if (!isAllowed) throw new Error('diagnostic-no-vless-node');
    return lane.buildVlessPoolProfile(vlessWorkers, overridePreferredIPs);
  }

  const row = ipList.find(({ id }) => id === nodeId);
  if (!row) throw new Error('diagnostic-node-config-missing');
  // The lane is asked for the user only if the token names none.
  const userId = getUserIdFromToken(accessToken) ?? (await lane.getUserId());
  if (userId === null) throw new Error('diagnostic-not-logged-in');
  // Callers see only the fixed code; the original message survives in the log.
  const token = await lane.issueDiagnosticTicket(userId, nodeId).catch((error: unknown) => {
    logApp('warn', '[IsolatedDiagnostic] connect-ticket 簽出失敗', { nodeId, error: errorMessage(error) });
    throw new Error('diagnostic-ticket-issue-failed');
  });
  const line = { lineIP: row.ip, port: row.port, nodeConfigJson: row.config, nodeType: row.nodeType };
  // vlessWorkers goes along whatever the type of the chosen row.
  return vedo().buildNodeProfile({ ...line, token, vlessWorkers, overridePreferredIPs, connectionMode: null });
}

/** The profile of the node that the member is on or would connect to; the protocol test cuts its tunnels from it. */
export async function buildDiagnosticBaseConfig(context: DashboardContext, lane?: LaneServices): Promise<string> {
  if (context.isMemberLane) return memberConfig(context);
  // Nobody is there to issue this brand's tickets.
  if (!lane) throw new Error('diagnostic-ticket-issue-failed');
  return rowConfig(context, lane);
}
