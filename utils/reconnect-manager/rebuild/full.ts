import { ConnectionManager } from '@/utils/connection-manager';
import { extractClientPermissions } from '@/utils/credentials/jwt';
import { logApp } from '@/utils/logger';
import { getPublicNodeDisplayName } from '@/utils/nodes/public-name';
import { expectedExitIpsForNode, isVless, MERGED_VLESS_NAME, type IpListNode } from '@/utils/nodes/rows';
import { vedo, type NodeBuildParams, type PreferredIP } from '@/utils/tunnel/engine';
import type { ReconnectResult } from '../kept';
import { reportFallbackSwitch } from '../reports';
import type { Run } from '../run';
import type { ReconnectTrigger } from '../types';
import { stopCurrentTunnel } from './engine-steps';
import { fetchNodesForReconnect, readAccessToken } from './node-list';
import { issueTicket } from './ticket';

const NO_VLESS_NODE = '取不到可用的 VLESS 節點';

/** What there is to choose from. */
interface Offer {
  nodes: readonly IpListNode[];
  vlessCandidates: readonly IpListNode[];
  allowsVless: boolean;
  preferredIPs: PreferredIP[];
}

/** When all are down, one of them is still better than none. */
function withoutDownNodes({ supervision }: Run, nodes: readonly IpListNode[]): readonly IpListNode[] {
  const up = nodes.filter(({ id }) => !supervision.downNodes.has(id));
  return up.length > 0 ? up : nodes;
}

async function readOffer(run: Run): Promise<Offer> {
  const nodes = await fetchNodesForReconnect(run);
  if (nodes.length === 0) throw new Error('取不到可用節點');
  const preferredIPs = await run.wait(ConnectionManager.getPreferredIPs());
  const { canAccessVless } = extractClientPermissions(await readAccessToken(run));
  return {
    nodes,
    vlessCandidates: withoutDownNodes(run, nodes).filter(isVless),
    allowsVless: canAccessVless !== false,
    preferredIPs: preferredIPs.map(({ address, port }) => ({ address, port })),
  };
}

function refuseUnlessVlessAllowed({ allowsVless }: Offer, what: 'merged-VLESS' | 'vless_single'): void {
  if (allowsVless) return;
  logApp('error', `[ACL] refused ${what} reconnect — tier denies`, {
    reason: 'tier_denies_vless_reconnect_refused',
    permissions: { canAccessVless: false },
  });
  throw new Error('此節點目前無法使用');
}

function resetGoogleEgressOnNodeSwitch({ supervision }: Run, to: number): void {
  const from = supervision.kept.nodeId;
  if (to === from) return;
  vedo().resetGoogleEgressFailoverState();
  logApp('info', '[VPN-73] 節點切換 → 重置 google-egress 跨池抑制狀態', { from, to });
}

const workersOf = ({ vlessCandidates }: Offer) => vlessCandidates.map(({ ip, port, config }) => ({ ip, port, config }));

function buildParamsOf(node: IpListNode, offer: Offer): NodeBuildParams {
  return {
    lineIP: node.ip,
    port: node.port,
    nodeConfigJson: node.config,
    nodeType: node.nodeType,
    vlessWorkers: isVless(node) ? null : workersOf(offer),
    overridePreferredIPs: offer.preferredIPs,
  };
}

async function preparePool(run: Run, offer: Offer): Promise<ReconnectResult> {
  refuseUnlessVlessAllowed(offer, 'merged-VLESS');
  const [first] = offer.vlessCandidates;
  if (!first) throw new Error(NO_VLESS_NODE);
  const config = await run.wait(vedo().buildVlessPoolProfile(workersOf(offer), offer.preferredIPs));
  resetGoogleEgressOnNodeSwitch(run, first.id);
  // The pool's profile carries no ticket; this one only moves the device's place.
  const { expiresAt } = await issueTicket(run, first.id);
  return {
    config,
    nodeId: first.id,
    nodeName: MERGED_VLESS_NAME,
    expectedExitIps: [],
    profileSessionExpiresAt: expiresAt,
    buildParams: { ...buildParamsOf(first, offer), vlessWorkers: workersOf(offer) },
  };
}

function targetsOf(run: Run, offer: Offer): readonly IpListNode[] {
  if (run.supervision.kept.connectionMode === 'sk6') {
    return withoutDownNodes(run, offer.allowsVless ? offer.nodes : offer.nodes.filter((node) => !isVless(node)));
  }
  refuseUnlessVlessAllowed(offer, 'vless_single');
  return offer.vlessCandidates;
}

function chooseTarget(run: Run, offer: Offer): IpListNode {
  const { kept, downNodes } = run.supervision;
  const from = kept.nodeId;
  const targets = targetsOf(run, offer);
  const target = targets.find(({ id }) => id === from) ?? targets[0];
  if (!target) throw new Error(NO_VLESS_NODE);
  if (target.id === from) return target;
  logApp('info', '[ReconnectManager] 切換到其他節點', { from, to: target.id, downNodes: [...downNodes] });
  reportFallbackSwitch(kept, { nodeId: target.id, fromOutbound: `node-${from}`, toOutbound: `node-${target.id}` });
  return target;
}

async function prepareNode(run: Run, offer: Offer): Promise<ReconnectResult> {
  const target = chooseTarget(run, offer);
  resetGoogleEgressOnNodeSwitch(run, target.id);
  const { profileSession, expiresAt } = await issueTicket(run, target.id);
  if (!isVless(target)) {
    // The plan governs the way in only: VLESS rows serve as egress workers for everybody.
    logApp('info', '[fix-578]', {
      sk6AclAllowVless: offer.allowsVless,
      vlessFallbackNodeCount: offer.allowsVless ? offer.vlessCandidates.length : 0,
      googleEgressWorkerCount: offer.vlessCandidates.length,
    });
  }
  const buildParams = buildParamsOf(target, offer);
  return {
    config: await run.wait(vedo().buildNodeProfile({ ...buildParams, token: profileSession.token })),
    nodeId: target.id,
    nodeName: getPublicNodeDisplayName(target),
    expectedExitIps: expectedExitIpsForNode(target),
    profileSessionExpiresAt: expiresAt,
    buildParams,
  };
}

/** Opens a new profile, on another node when the present one is down. The old tunnel stays up until that is built. */
export async function fullReconnect(run: Run, trigger: ReconnectTrigger): Promise<void> {
  const { supervision } = run;
  const { kept, episode } = supervision;
  logApp('info', '[ReconnectManager] 完整重連', { attempt: episode.tally.attemptCount, trigger });
  if (!kept.userId) throw new Error('無法取得使用者 ID，無法刷新 VPN profile session');
  const prepare = kept.connectionMode === 'vless_merged' ? preparePool : prepareNode;
  const result = await prepare(run, await readOffer(run));
  await run.wait(vedo().initialize());
  if (trigger === 'rotation') await stopCurrentTunnel(run);
  await run.loadAndOpen(result.config, result.nodeName, () => supervision.noteOpened(result));
}
