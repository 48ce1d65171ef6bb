import { captivePortalState } from '@/utils/captive-portal';
import { sleepUnlessAborted, unlessAborted } from '@/utils/common/deadline';
import { vedo } from '@/utils/tunnel/engine';
import { beginUnlockedOpen, isTunnelEnding, reapUnlockedOpen } from '@/utils/tunnel/tunnel-op';
import type { Supervision } from './supervision';
import type { EngineProfile } from './types';

/**
 * One check, attempt or re-emit. It lives while its generation does and nobody has closed the tunnel
 * for good or for a login page; after that each of its waits throws "reconnect_aborted".
 */
export class Run {
  private readonly generation: AbortSignal;
  private readonly open = beginUnlockedOpen();

  constructor(readonly supervision: Supervision) {
    this.generation = supervision.generation;
  }

  get isActive(): boolean {
    return !this.generation.aborted;
  }

  /** Throws when the run is over. */
  fence(): void {
    this.giveWay();
    if (!this.isActive) throw new Error('reconnect_aborted');
  }

  /** Ends the run, and with a closed tunnel the supervision too, for whoever has taken the tunnel down. */
  private giveWay(): void {
    // Whoever closed the tunnel may not have stopped the supervisor, and its next attempt would undo the close.
    if (this.open.isStopped() || isTunnelEnding()) this.supervision.stop();
    if (this.isActive && captivePortalState.isPausedForPortal()) {
      this.supervision.nextGeneration();
      this.supervision.leaveDetecting();
    }
  }

  /** For work that may be left behind: an aborted run lets go of the switch lock at once. */
  async wait<T>(work: Promise<T>): Promise<T> {
    await this.finish(unlessAborted(work, this.generation));
    return this.finish(work);
  }

  /** For the engine's work, which the next run must not overlap. */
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
    this.open.markNativeEntered();
    await this.finish(vedo().setProfile(profile, { nodeName }));
    await this.finish(this.openUnlessUnwanted(opened));
  }

  private async openUnlessUnwanted(opened: () => void): Promise<void> {
    await vedo().open();
    const isUnwanted = this.open.isStopped() || captivePortalState.isPausedForPortal();
    if (isUnwanted) await reapUnlockedOpen(this.open, 'reconnect_cancelled_post_open');
    else opened();
  }
}
