import { afterInteractions } from '@/platform/interactions';
import { systemClock, type Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { createTask, type ResumeTask } from './task';

const CONTROL_PLANE_DELAY_MS = 1_000;
const DEFERRED_DELAY_MS = 3_000;
const MAX_EPOCH_AGE_MS = 30_000;

/** The tunnel check comes first, calls to the service next, heavy work once the screen has settled. */
export type ResumeStage = 'immediate' | 'control_plane' | 'deferred';

interface StageState {
  opened: boolean;
  readonly tasks: Map<string, ResumeTask<unknown>>;
}

interface ResumeEpoch {
  readonly id: number;
  readonly createdAt: number;
  readonly stages: Record<ResumeStage, StageState>;
  /** Takes back the stages that have not opened yet. */
  readonly stops: (() => void)[];
}

/** Spreads the work after a return to the foreground over three stages. */
export class MobileResumeCoordinator {
  private epochSeq = 0;
  private epoch: ResumeEpoch | null = null;

  constructor(
    private readonly clock: Clock = systemClock,
    private readonly whenSettled: typeof afterInteractions = afterInteractions,
  ) {}

  /**
   * Runs the task when its stage opens. Within one return to the foreground a name runs once
   * a stage: a later call shares the first one's promise, even when that has settled.
   * A task cancelled before it started gives the value of `onCancel`, or none.
   */
  schedule<T>(stage: ResumeStage, name: string, run: () => T | Promise<T>, onCancel: () => T): Promise<T>;
  schedule<T>(stage: ResumeStage, name: string, run: () => T | Promise<T>): Promise<T | undefined>;
  schedule<T>(stage: ResumeStage, name: string, run: () => T | Promise<T>, onCancel?: () => T): Promise<T | undefined> {
    const { opened, tasks } = this.ensureEpoch().stages[stage];
    const earlier = tasks.get(name);
    // One name stands for one kind of task, and so for one type of result.
    if (earlier) return earlier.promise as Promise<T>;
    const task = createTask(run, onCancel);
    tasks.set(name, task);
    if (opened) task.start();
    return task.promise;
  }

  /** Tasks that have started go on; all others settle with their cancel value. */
  cancelPending(reason: string): void {
    const { epoch } = this;
    if (!epoch) return;
    this.epoch = null;
    epoch.stops.forEach((stop) => stop());
    for (const { tasks } of Object.values(epoch.stages)) tasks.forEach((task) => task.cancel());
    logApp('info', '[ResumeCoordinator] pending resume pipeline cancelled', { epoch: epoch.id, reason });
  }

  getCurrentEpochId(): number | null {
    return this.epoch?.id ?? null;
  }

  private ensureEpoch(): ResumeEpoch {
    const now = this.clock.now();
    if (this.epoch && now - this.epoch.createdAt <= MAX_EPOCH_AGE_MS) return this.epoch;
    this.cancelPending('epoch_expired');

    const stage = (): StageState => ({ opened: false, tasks: new Map() });
    const stages = { immediate: stage(), control_plane: stage(), deferred: stage() };
    const epoch: ResumeEpoch = { id: ++this.epochSeq, createdAt: now, stages, stops: [] };
    this.epoch = epoch;

    const open = (name: ResumeStage) => () => {
      stages[name].opened = true;
      stages[name].tasks.forEach((task) => task.start());
    };
    this.after(epoch, 0, open('immediate'));
    this.after(epoch, CONTROL_PLANE_DELAY_MS, open('control_plane'));
    this.after(epoch, DEFERRED_DELAY_MS, () => epoch.stops.push(this.whenSettled(open('deferred'))));
    logApp('info', '[ResumeCoordinator] foreground epoch scheduled', {
      epoch: epoch.id,
      immediateDelayMs: 0,
      controlPlaneDelayMs: CONTROL_PLANE_DELAY_MS,
      deferredDelayMs: DEFERRED_DELAY_MS,
    });
    return epoch;
  }

  private after(epoch: ResumeEpoch, delayMs: number, work: () => void): void {
    const timer = this.clock.setTimer(work, delayMs);
    epoch.stops.push(() => this.clock.clearTimer(timer));
  }
}

export const mobileResumeCoordinator = new MobileResumeCoordinator();
