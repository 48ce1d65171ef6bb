/*
 * Replaces a member's tunnel by building a profile and handing it to openMemberTunnel, and starts
 * over after a failure with growing pauses. Each round builds afresh, so nothing but the target
 * and the note that the probes were renewed passes from one to the next. The caller supplies the
 * pause and the test whether the reconnect still counts; a "no" from that test outranks both
 * success and failure.
 */
import {
  buildMemberProfile,
  isMemberTicketRetryExhaustedCode,
  MemberConnectError,
  type BuiltMemberProfile,
  type MemberConnectIntent,
} from '@/utils/member-connection/connect';
import { openMemberTunnel, renewProbeScope, type MemberOpenRoad } from '@/utils/member-connection/open';
import type { RoutingMode } from '@/utils/routing/mode';

/**
 * The pause before each round: at most 7 s in all, besides the work itself.
 */
const ROUND_DELAYS_MS: readonly number[] = [0, 1_000, 2_000, 4_000];

/** A failed open needs no close: the next round loads a profile of its own. */
export const NET_RECONNECT_ROAD: MemberOpenRoad = {
  origin: 'net_reconnect',
  reapTag: 'member_reconnect_reaped_post_open',
};

export interface MemberReconnectRequest {
  preferredNodeId: number | null;
  intent: MemberConnectIntent;
  routingMode: RoutingMode;
}

/**
 * The node is that of the built profile, which need not be the preferred one.
 */
export type MemberReconnectResult =
  ({ status: 'connected' } & Pick<BuiltMemberProfile, 'nodeId' | 'ticketExpiresAt' | 'refreshBeforeMs'>) | 'cancelled';

interface Run {
  /** Asked after every wait. Once it has said no, it never says yes again. */
  isWanted(): boolean;
  /**
   * May end early, so its end does not mean that the reconnect is still wanted.
   */
  wait(ms: number): Promise<void>;
}

/** Builds and opens a new tunnel in up to four rounds. Rejects with the error of the last one. */
export async function runRounds(
  { preferredNodeId, intent, routingMode }: MemberReconnectRequest,
  { isWanted, wait }: Run,
): Promise<MemberReconnectResult> {
  // Null leaves the key out: 7 gives a nodeId and an intent, null gives the intent alone.
  const target = { ...(preferredNodeId !== null && { nodeId: preferredNodeId }), intent };
  let areProbesRenewed = false;

  function renewProbesOnce(nodeId: number): void {
    if (areProbesRenewed) return;
    areProbesRenewed = true;
    renewProbeScope(NET_RECONNECT_ROAD.origin, nodeId);
  }

  async function round(): Promise<MemberReconnectResult> {
    if (!isWanted()) return 'cancelled';
    const built = await buildMemberProfile(target, {}, routingMode);
    if (!isWanted()) return 'cancelled';
    const { nodeId, ticketExpiresAt, refreshBeforeMs } = built;
    const end = await openMemberTunnel(built, NET_RECONNECT_ROAD, isWanted, {
      onStep(step) {
        // Waits for the open, so a round that fails at build or load leaves the running probes
        // alone.
        if (step === 'open') renewProbesOnce(nodeId);
      },
    });
    // A stop during the open can still yield "opened", hence the second question.
    if (end === 'cancelled' || !isWanted()) return 'cancelled';
    return { status: 'connected', nodeId, ticketExpiresAt, refreshBeforeMs };
  }

  let failure: unknown;
  for (const delayMs of ROUND_DELAYS_MS) {
    if (delayMs > 0) await wait(delayMs);
    try {
      // Without the await, a rejected round would bypass the catch and end the loop.
      return await round();
    } catch (error) {
      if (!isWanted()) return 'cancelled';
      failure = error;
      if (error instanceof MemberConnectError && isMemberTicketRetryExhaustedCode(error.errorCode)) break;
    }
  }
  // What was thrown may be no Error at all; callers get one with an errorCode instead.
  throw failure instanceof Error ? failure : new MemberConnectError('MEMBER_RECONNECT_FAILED', 0);
}
