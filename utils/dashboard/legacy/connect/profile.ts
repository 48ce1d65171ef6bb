import { logApp } from '@/utils/logger';
import { aclAllowVless, type IpListNode } from '@/utils/nodes/rows';
import { reconnectManager } from '@/utils/reconnect-manager';
import { attachTierAllowedProtocols, vedo, type PreferredIP } from '@/utils/tunnel/engine';
import { reapStoppedTunnel } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../../context';
import { issueTicket, type Attempt } from './attempt';
import type { Target } from './target';

export const asWorkers = (rows: readonly IpListNode[]) => rows.map(({ ip, port, config }) => ({ ip, port, config }));

/** What the row's profile is built from, apart from the ticket. */
export const nodeParams = ({ row, egressRows }: Pick<Target, 'row' | 'egressRows'>, preferredIps: PreferredIP[]) => ({
  lineIP: row.ip,
  port: row.port,
  nodeConfigJson: row.config,
  nodeType: row.nodeType,
  vlessWorkers: asWorkers(egressRows),
  overridePreferredIPs: preferredIps,
});

async function requestProfileSessionToken(attempt: Attempt): Promise<string> {
  const { userId, line } = attempt;
  if (userId === 0) throw new Error('無法取得用戶ID，無法建立 VPN profile session');
  const { expiresAt, allowedProtocols, profileSession } = await issueTicket(attempt);
  logApp('log', '設備在線狀態已上報', {
    userId,
    nodeId: line.nodeId,
    profileSessionExpiresAt: expiresAt,
    tierAllowedProtocolsCount: allowedProtocols?.length ?? null,
  });
  return profileSession.token;
}

export function buildPoolProfile({ target: { pool }, preferredIps }: Attempt): Promise<string> {
  logApp('info', '生成多 Worker VLESS 配置', { workerCount: pool.length, cachedPreferredIPCount: preferredIps.length });
  return vedo().buildVlessPoolProfile(asWorkers(pool), preferredIps);
}

function buildRowProfile(context: DashboardContext, { target, preferredIps }: Attempt, token: string): Promise<string> {
  const { row, pool, egressRows } = target;
  logApp('info', '生成配置', {
    ip: row.ip,
    port: row.port,
    lineName: row.name,
    nodeType: row.nodeType,
    googleEgressWorkerCount: egressRows.length,
    aclAllowVless: aclAllowVless(context.inputs.get().permissions),
    rawVlessRowCount: egressRows.length,
    aclGatedVlessNodeCount: pool.length,
  });
  return vedo().buildNodeProfile({ ...nodeParams(target, preferredIps), token });
}

export async function setProfile({ fence, line, ticket }: Attempt, built: string): Promise<string> {
  const profile = attachTierAllowedProtocols(built, ticket?.allowedProtocols ?? null);
  logApp('info', '設置 profile');
  fence.markNativeEntered();
  await fence.whileWanted(vedo().setProfile(profile, { nodeName: line.nodeName }));
  logApp('info', 'Profile 設置成功');
  return profile;
}

/** Names the row of the attempt's line to the engine, whose own rebuilds go there. */
export function setRebuildRow({ target, line, userId, preferredIps }: Attempt, row: IpListNode): void {
  const { nodeId, nodeName } = line;
  vedo().setStaleTicketContext({ userId, nodeId, nodeName, ...nodeParams({ ...target, row }, preferredIps) });
}

/** Takes a ticket, builds the profile and hands it to the engine. The pool's profile holds no ticket. */
export async function loadProfile(context: DashboardContext, attempt: Attempt): Promise<string> {
  const { fence, target } = attempt;
  const token = await requestProfileSessionToken(attempt);
  // The last tunnel's supervisor outlives it, and would open its own node in the midst of this connect.
  const wasSupervised = reconnectManager.state !== 'idle';
  if (wasSupervised) reconnectManager.stop();
  // Before the build, which would else heed what was learned of the last tunnel.
  setRebuildRow(attempt, target.row);
  try {
    const profile = await fence.whileWanted(
      target.isMerged ? buildPoolProfile(attempt) : buildRowProfile(context, attempt, token),
    );
    logApp('info', '配置生成成功');
    return await setProfile(attempt, profile);
  } catch (error) {
    // The supervisor's last reconnect may just have come up, and would have nobody to look after it.
    if (wasSupervised) await reapStoppedTunnel(fence, 'connect_failed_pre_open');
    throw error;
  }
}
