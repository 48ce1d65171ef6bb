import { errorMessage } from '@/utils/common/check';
import type { Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import type { ContentPlaneProbeArgs } from '@/utils/probes/records';
import { vedo } from '@/utils/tunnel/engine';
import type { Runs } from '../run';

/** The place of the one full run that the scheduler has going at a time. */
export function createSlot(runs: Runs, clock: Clock) {
  /** What a request joins: the run that is going, or nothing to wait for while one is yet to start. */
  let current: Promise<void> | null = null;
  let runCount = 0;
  /** When the scheduler last began to measure, by kind of probe; 0 lets the next one start at once. */
  const lastStart = { full: 0, lite: 0 };

  /** Lets the next run in. One that is still going is left to itself. */
  function release(): void {
    current = null;
  }

  /** A run that was left to itself must not, when it ends, free the slot of a newer one. */
  function clearInFlightPromiseIfCurrent(run: Promise<void>): void {
    if (current === run) release();
  }

  function noteStart(): void {
    lastStart.full = clock.now();
    runCount += 1;
  }

  async function runQuietly(args: ContentPlaneProbeArgs): Promise<void> {
    try {
      const vlessFbGoogleVideoRouteExperiment = vedo().getVlessFbGoogleVideoRouteExperimentFlag();
      await runs.run({ ...args, vlessFbGoogleVideoRouteExperiment }, noteStart);
    } catch (error) {
      logApp('warn', '[ContentPlaneProbe] runProbe failed', { nodeId: args.nodeId, error: errorMessage(error) });
    }
  }

  return {
    release,
    lastStart: (): Readonly<typeof lastStart> => lastStart,
    runInFlight: (): Promise<void> | null => current,
    runCount: (): number => runCount,

    /** Keeps other runs out for one that starts later. */
    reserve(): void {
      current = Promise.resolve();
    },

    /** Starts a full run. Never rejects. */
    start(args: ContentPlaneProbeArgs): Promise<void> {
      const run: Promise<void> = runQuietly(args).then(() => clearInFlightPromiseIfCurrent(run));
      current = run;
      return run;
    },

    noteLiteStart(): void {
      lastStart.lite = clock.now();
    },

    /** For another tunnel, which owes nothing to the probes of the one before. */
    reset(): void {
      Object.assign(lastStart, { full: 0, lite: 0 });
      release();
    },
  };
}

export type Slot = ReturnType<typeof createSlot>;
