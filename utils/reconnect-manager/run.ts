import { captivePortalState } from '@/utils/captive-portal';
import { sleepUnlessAborted, unlessAborted, within } from '@/utils/common/deadline';
import { vedo } from '@/utils/tunnel/engine';
import { claimTunnel, reapStoppedTunnel } from '@/utils/tunnel/tunnel-op';
import type { Supervision } from './supervision';
import type { EngineProfile } from './types';

/** As long as the switch lock bears with a holder that hangs. */
const LONGEST_WAIT_MS = 30_000;

/** What the engine was last told to do with the tunnel. */
let engineWork: Promise<unknown> = Promise.resolve();

/** One check, attempt or re-emit. It lives while its generation does; after that each of its waits throws. */
export class Run {
  private readonly generation: AbortSignal;
  private readonly claim = claimTunnel();
  /** What a request for a ticket has failed of that the service has not answered, as in a dead spot. */
  outage: unknown = null;

  constructor(readonly supervision: Supervision) {
    this.generation = supervision.episode.generation;
  }

  get isActive(): boolean {
    return !this.generation.aborted;
  }

  /** Throws when the run is over. */
  fence(): void {
    if (!this.isActive) throw new Error('reconnect_aborted');
  }

  /** The engine goes on with its work when a run is cut off, and may take down what a check finds working meanwhile. */
  outwaitEngine(): Promise<unknown> {
    return this.wait(within(engineWork, LONGEST_WAIT_MS, null));
  }

  /** For the engine's work on the tunnel, which the next run must not overlap. */
  drive<T>(work: Promise<T>): Promise<T> {
    engineWork = work.catch(() => undefined);
    return this.finish(work);
  }

  /** For work that may be left behind: an aborted run lets go of the switch lock at once. */
  async wait<T>(work: Promise<T>): Promise<T> {
    await this.finish(unlessAborted(work, this.generation));
    return this.finish(work);
  }

  /** For work that is short, or sees to its own waits. */
  async finish<T>(work: Promise<T>): Promise<T> {
    try {
      return await work;
    } finally {
      this.fence();
    }
  }

  sleep(delayMs: number): Promise<void> {
    return this.finish(sleepUnlessAborted(delayMs, this.generation));
  }

  /** `opened` hears that the engine runs the profile, also when the run has been superseded meanwhile. */
  async loadAndOpen(profile: EngineProfile, nodeName: string, opened: () => void): Promise<void> {
    this.fence();
    this.claim.markNativeEntered();
    await this.drive(vedo().setProfile(profile, { nodeName }));
    await this.drive(this.openUnlessUnwanted(opened));
  }

  private async openUnlessUnwanted(opened: () => void): Promise<void> {
    await vedo().open();
    // Without its supervision the tunnel would have nobody to look after it, unless a newer open has it.
    const isUnwanted =
      this.claim.isStopped() || this.supervision.hasEnded || captivePortalState.isPausedForPortal();
    if (isUnwanted) await reapStoppedTunnel(this.claim, 'reconnect_cancelled_post_open');
    else opened();
  }
}
