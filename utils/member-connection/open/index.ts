import type { BuiltMemberProfile } from '@/utils/member-connection/connect';
import { vedo, type OpenOrigin } from '@/utils/tunnel/engine';
import {
  reportReapedPostOpen,
  runTunnelOp,
  shouldReapOpen,
  TUNNEL_OPEN_WAIT_MS,
  type TunnelOpContext,
} from '@/utils/tunnel/tunnel-op';
import { withStepTimeout, type MemberStep } from './step-timeout';

export { renewProbeScope } from './probe-scope';
export {
  assumeNativeCommitted,
  MEMBER_BUILD_TIMEOUT_MS,
  MemberStepTimeout,
  withStepTimeout,
  type MemberStep,
} from './step-timeout';

/** Whoever takes another road tells the support when it has led nowhere. */
const UNREPORTED: readonly OpenOrigin[] = ['ticket_refresh', 'diagnostic'];

/** In what the roads to a member's tunnel differ. */
export interface MemberOpenRoad {
  origin: OpenOrigin;
  /** Names the close of a tunnel that a terminal close overtook while it opened. */
  reapTag: string;
  /** Names the close after a failed open; a road without it leaves the engine as it is. */
  rollbackTag?: string;
  /** Names the close of the old tunnel when a stop comes between profile and open; without it there is none. */
  cancelTag?: string;
  /** Gives each step of the engine a time limit. */
  limitsSteps?: boolean;
  resetsStack?: boolean;
}

/** What the caller hears while the open goes on. */
export interface MemberOpenProgress {
  /** It is this call's turn at the engine: once before the profile, and once before the open. Whether it is wanted is asked afterwards. */
  beforeStep?(): Promise<unknown>;
  /** Right before each call of the engine. */
  onStep?(step: Exclude<MemberStep, 'build'>): void;
  /** The engine has the new profile: from here on the old one is gone. */
  onProfileSet?(): void;
  /** The tunnel is up; the network stack has not been reset yet. */
  onOpened?(): void;
  onCancel?(at: 'wait_lock' | 'after_set_profile' | 'post_open'): void;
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
 * Puts a built profile into force under the tunnel lock. "cancelled" means that no tunnel of this
 * call is left. `isWanted` is asked before each of profile and open, so ask it again after "opened".
 */
export function openMemberTunnel(
  { profile, nodeName }: Pick<BuiltMemberProfile, 'profile' | 'nodeName'>,
  road: MemberOpenRoad,
  isWanted: () => boolean,
  progress: MemberOpenProgress = {},
): Promise<'opened' | 'cancelled'> {
  function step<T>(name: Exclude<MemberStep, 'build'>, work: () => Promise<T>): Promise<T> {
    progress.onStep?.(name);
    return road.limitsSteps ? withStepTimeout(work(), name) : work();
  }

  /** An open that hung may end after a newer one. The tunnel is then the newer one's. */
  async function closeOwn(context: TunnelOpContext, tag: string | undefined): Promise<void> {
    if (tag && !context.isSuperseded()) await closeQuietly(tag);
  }

  function cancel(at: 'wait_lock' | 'after_set_profile' | 'post_open'): 'cancelled' {
    progress.onCancel?.(at);
    return 'cancelled';
  }

  async function open(context: TunnelOpContext): Promise<void> {
    try {
      await step('open', () => vedo().open({ origin: road.origin, isReported: !UNREPORTED.includes(road.origin) }));
      progress.onOpened?.();
      if (road.resetsStack) await step('reset_stack', () => vedo().resetNetworkStack());
    } catch (error) {
      await closeOwn(context, road.rollbackTag);
      throw error;
    }
  }

  async function run(context: TunnelOpContext): Promise<'opened' | 'cancelled'> {
    if (isWanted()) await progress.beforeStep?.();
    if (!isWanted()) return cancel('wait_lock');
    context.markNativeEntered();
    await step('set_profile', () => vedo().setProfile(profile, { nodeName }));
    progress.onProfileSet?.();
    if (isWanted()) await progress.beforeStep?.();
    if (!isWanted() || context.isSuperseded()) {
      await closeOwn(context, road.cancelTag);
      return cancel('after_set_profile');
    }
    await open(context);
    if (!shouldReapOpen(context)) return 'opened';
    reportReapedPostOpen(context, road.origin, await closeQuietly(road.reapTag));
    return cancel('post_open');
  }

  return runTunnelOp('open', run, { waitMs: TUNNEL_OPEN_WAIT_MS });
}
