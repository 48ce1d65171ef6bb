import { connectionManager } from '@/utils/connection-manager';
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';
import { getLastCarrierSnapshot } from '@/utils/telemetry/carrier';
import { isConnectionSwitchInFlight } from '@/utils/tunnel/connection-switch';
import { vedo, type NodeBuildParams } from '@/utils/tunnel/engine';
import {
  AUTO_PROTOCOL_SWITCH_ESCALATION_TAG,
  detectAutoProtocolSwitchNoop,
  emitAutoProtocolSwitchNoopEvent,
} from '../decisions';
import { Run } from '../run';
import type { Supervision } from '../supervision';
import type { ReemitResult, ReemitWish } from '../types';
import {
  differsBeyondTicket,
  measureProfileBytes,
  normalizeForceProtocolToPoolTag,
  readPool,
  withForcedProtocol,
} from './pool';
import { issueTicket } from './ticket';

type Outcome = Pick<ReemitResult, 'applied' | 'reason' | 'newBytes'>;

const refusal = (reason: string): Outcome => ({ applied: false, reason, newBytes: null });

/** `onReloadFailed` hears that the tunnel may have gone down with the attempt. */
async function rebuild(
  run: Run,
  params: NodeBuildParams,
  wish: ReemitWish,
  onReloadFailed: () => void,
): Promise<Outcome> {
  const { kept } = run.supervision;
  run.fence();
  const { profileSession, expiresAt } = await issueTicket(run, kept.nodeId);
  const nodeConfigJson = withForcedProtocol(params.nodeConfigJson, wish);
  const config = await run.wait(vedo().buildNodeProfile({ ...params, nodeConfigJson, token: profileSession.token }));
  const newBytes = measureProfileBytes(config);
  if (!differsBeyondTicket(config, kept.config)) return { applied: false, reason: 'unchanged', newBytes };
  try {
    await run.loadAndOpen(config, kept.nodeName, () => {
      run.supervision.keepTunnel({ config, profileSessionExpiresAt: expiresAt });
      run.supervision.tellReloaded();
    });
  } catch (error) {
    onReloadFailed();
    throw error;
  }
  return { applied: true, reason: wish.reason, newBytes };
}

/** The wish itself when it would change the pool, else the way out of the stuck one, else why nothing can be done. */
function settleWish({ kept }: Supervision, wish: ReemitWish): ReemitWish | string {
  const currentPool = readPool(kept.config);
  const forceProtocol = normalizeForceProtocolToPoolTag(wish.forceProtocol);
  if (!currentPool.includes(forceProtocol)) return 'protocol_not_in_pool';
  const asked = { currentPool, forceProtocol, disabledTags: wish.disabledTags };
  const noop = detectAutoProtocolSwitchNoop(asked);
  if (!noop.isNoop) return wish;

  const strategy = noop.escalationStrategy;
  const ctx = { ...asked, nodeId: kept.nodeId, userId: kept.userId, originalReason: wish.reason, strategy };
  emitAutoProtocolSwitchNoopEvent({ ctx, reportConnectivity });
  if (strategy !== 'force-vless-fb' || forceProtocol === AUTO_PROTOCOL_SWITCH_ESCALATION_TAG) {
    return 'upfront_noop_escalated';
  }
  const reason = `noop_escalate_to_vlessfb:${wish.reason}`;
  return { forceProtocol: AUTO_PROTOCOL_SWITCH_ESCALATION_TAG, disabledTags: [], reason };
}

async function reemit(supervision: Supervision, asked: ReemitWish, onReloadFailed: () => void): Promise<Outcome> {
  const { connectionMode, buildParams } = supervision.kept;
  if (connectionMode === 'vless_merged') return refusal('vless_merged_mode');
  if (supervision.isReemitting || isConnectionSwitchInFlight()) return refusal('rebuild_inflight');
  // A tunnel that was given up behind a login page would come back without a place for its device.
  const isKept = supervision.state === 'connected' && connectionManager.isConnectionDesired();
  if (!isKept) return refusal('state_not_reconnectable');
  if (!buildParams) return refusal('missing_build_params');
  const wish = settleWish(supervision, asked);
  if (typeof wish === 'string') return refusal(wish);

  supervision.isReemitting = true;
  try {
    return await rebuild(new Run(supervision), buildParams, wish, onReloadFailed);
  } finally {
    supervision.isReemitting = false;
  }
}

/** Builds the node's profile with another protocol first, and loads it into the running engine. */
export async function reemitProfileAndReload(
  supervision: Supervision,
  wish: ReemitWish,
  onReloadFailed: () => void,
): Promise<ReemitResult> {
  const oldBytes = measureProfileBytes(supervision.kept.config);
  const result = { ...(await reemit(supervision, wish, onReloadFailed)), oldBytes };
  logApp('info', '[ReconnectManager] profile re-emit', {
    ...result,
    forceProtocol: wish.forceProtocol,
    poolHead: readPool(supervision.kept.config)[0] ?? 'unknown',
    carrierSlug: getLastCarrierSnapshot()?.info.carrierSlug || 'unknown',
  });
  return result;
}
