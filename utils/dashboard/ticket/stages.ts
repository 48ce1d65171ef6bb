import type { Clock } from '@/utils/common/clock';
import type { MemberStep } from '@/utils/member-connection/open';

/** How long each stage of a refresh took, and which one began last. The first is the build. */
export function createStages(clock: Clock) {
  const taken: Record<string, number> = {};
  let last = 'build';
  let runsSince: number | null = clock.now();

  function stageMs(): Record<string, number> {
    return runsSince === null ? { ...taken } : { ...taken, [last]: clock.now() - runsSince };
  }

  /** What follows, such as the wait for the tunnel lock, belongs to no stage. */
  function end(): void {
    Object.assign(taken, stageMs());
    runsSince = null;
  }

  function begin(step: MemberStep): void {
    end();
    last = step === 'set_profile' ? 'apply' : step;
    runsSince = clock.now();
  }

  return { begin, end, stageMs, last: () => last };
}

export type Stages = ReturnType<typeof createStages>;
