import { buildMemberProfile, type MemberConnectIntent } from '@/utils/member-connection/connect';
import { renewProbeScope } from '@/utils/member-connection/open';
import type { RoutingMode } from '@/utils/routing/mode';
import type { Run } from '../rebuild/rebuild';
import { inRounds } from '../rebuild/rounds';

interface MemberReconnectRequest {
  preferredNodeId: number | null;
  intent: MemberConnectIntent;
  routingMode: RoutingMode;
}

/**
 * Brings the tunnel over to a new network in up to four rounds, each with a ticket of its own, or until a failure is
 * enough. False when it was stopped.
 */
export async function reconnectMember(
  run: Run,
  { preferredNodeId, intent, routingMode }: MemberReconnectRequest,
  isEnough?: (error: unknown) => boolean,
): Promise<boolean> {
  const target = { ...(preferredNodeId !== null && { nodeId: preferredNodeId }), intent };
  let areProbesRenewed = false;

  function renewProbesOnce(nodeId: number): void {
    if (areProbesRenewed) return;
    areProbesRenewed = true;
    renewProbeScope('net_reconnect', nodeId);
  }

  async function round(): Promise<boolean> {
    const built = await buildMemberProfile(target, {}, routingMode);
    if (run.stoppedBy()) return false;
    const onStep = (step: string) => step === 'open' && renewProbesOnce(built.nodeId);
    return run.open(built, { reason: 'reconnect', askedNodeId: preferredNodeId }, { onStep });
  }

  return (await inRounds(run, round, isEnough)) === true;
}
