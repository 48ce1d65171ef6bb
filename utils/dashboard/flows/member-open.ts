import type { BuiltMemberProfile } from '@/utils/member-connection/connect';
import { withStepTimeout, type MemberStep } from '@/utils/member-connection/nodes';
import { vedo, type OpenOrigin } from '@/utils/tunnel/engine';
import {
  reportReapedPostOpen,
  runTunnelOp,
  shouldReapOpen,
  TUNNEL_OPEN_WAIT_MS,
  type TunnelOpContext,
} from '@/utils/tunnel/tunnel-op';

/** In what the roads to a member's tunnel differ. */
export interface MemberOpenRoad {
  origin: OpenOrigin;
  /** Names the closes of a tunnel that is no longer wanted. */
  cancelTag: string;
  /** Names the close after a failed open; a road without it leaves the engine as it is. */
  rollbackTag?: string;
  /** A tunnel is up already. A stop between profile and open then has to close it. */
  replacesTunnel?: boolean;
  /** Gives each step of the engine a time limit. */
  limitsSteps?: boolean;
  resetsStack?: boolean;
  /** Runs right before the engine is touched. */
  onEnter?(): void;
  /** Runs once the engine has the new profile: from here on the old one is gone. */
  onProfileSet?(): void;
}

/** Whether the tunnel was closed; a failure leaves nothing more to do here. */
async function closeQuietly(tag: string): Promise<boolean> {
  try {
    await vedo().close(tag);
    return true;
  } catch {
    return false;
  }
}

/**
 * Puts a built profile into force under the tunnel lock. "cancelled" means that a stop overtook
 * it, and that no tunnel of this call is left.
 */
export function openMemberTunnel(
  { profile, nodeName }: Pick<BuiltMemberProfile, 'profile' | 'nodeName'>,
  road: MemberOpenRoad,
  isWanted: () => boolean,
): Promise<'opened' | 'cancelled'> {
  const step = <T>(work: Promise<T>, name: MemberStep) => (road.limitsSteps ? withStepTimeout(work, name) : work);

  /** An open that hung may end after a stop and a newer open. The tunnel is then the newer one's. */
  const isSuperseded = (context: TunnelOpContext) => !isWanted() && !shouldReapOpen(context);

  async function open(context: TunnelOpContext): Promise<void> {
    try {
      await step(vedo().open({ origin: road.origin }), 'open');
      if (road.resetsStack) await step(vedo().resetNetworkStack(), 'reset_stack');
    } catch (error) {
      if (road.rollbackTag && !isSuperseded(context)) await closeQuietly(road.rollbackTag);
      throw error;
    }
  }

  async function run(context: TunnelOpContext): Promise<'opened' | 'cancelled'> {
    if (!isWanted()) return 'cancelled';
    road.onEnter?.();
    context.markNativeEntered();
    await step(vedo().setProfile(profile, { nodeName }), 'set_profile');
    road.onProfileSet?.();
    if (!isWanted()) {
      if (road.replacesTunnel && !isSuperseded(context)) await closeQuietly(road.cancelTag);
      return 'cancelled';
    }
    await open(context);
    if (!shouldReapOpen(context)) return isWanted() ? 'opened' : 'cancelled';
    reportReapedPostOpen(context, road.origin, await closeQuietly(`${road.cancelTag}_post_open`));
    return 'cancelled';
  }

  return runTunnelOp('open', run, { waitMs: TUNNEL_OPEN_WAIT_MS });
}
