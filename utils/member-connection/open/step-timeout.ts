import { systemClock, type Clock } from '@/utils/common/clock';
import { LATE, within } from '@/utils/common/deadline';

export const MEMBER_STEP_TIMEOUT_MS = 60_000;
/** For the "build" step, which may have to wait for the service. */
export const MEMBER_BUILD_TIMEOUT_MS = 120_000;

/** The steps of putting a new profile into force, in their order. */
export type MemberStep = 'build' | 'set_profile' | 'open' | 'reset_stack';

export class MemberStepTimeout extends Error {
  override readonly name = 'MemberStepTimeout';

  constructor(
    readonly step: MemberStep,
    readonly ms: number,
  ) {
    super(`member_step_timeout:${step}`);
  }
}

/** Settles like the step, or rejects once its time is up; the step itself goes on. */
export async function withStepTimeout<T>(
  work: Promise<T>,
  step: MemberStep,
  ms = MEMBER_STEP_TIMEOUT_MS,
  clock: Clock = systemClock,
): Promise<T> {
  const result = await within(work, ms, LATE, clock);
  if (result === LATE) throw new MemberStepTimeout(step, ms);
  return result;
}

/** Whether the engine may already run on the new profile. A build leaves the running tunnel alone. */
export function assumeNativeCommitted(hasCommitted: boolean, error: unknown): boolean {
  return hasCommitted || (error instanceof MemberStepTimeout && error.step !== 'build');
}
