import { sleep, systemClock, type Clock } from '@/utils/common/clock';
import { vedo } from '@/utils/tunnel/engine';

const CONVERGENCE_POLL_MS = 500;
const CONVERGENCE_MIN_WAIT_MS = 10_000;
const CONVERGENCE_MIN_POOL_SIZE = 2;
const CONVERGENCE_MAX_WAIT_MS = 20_000;

function readPoolSize(): number {
  try {
    return vedo().getUrltestPoolSize();
  } catch {
    // No engine, no pool.
    return 0;
  }
}

/** Waits until the engine has tried its legs and has a choice: a tunnel measured earlier looks worse than it is. */
export async function waitForUrltestConvergence(
  clock: Clock = systemClock,
): Promise<{ poolSize: number; waitedMs: number }> {
  const startedAt = clock.now();
  for (;;) {
    const waitedMs = clock.now() - startedAt;
    const poolSize = readPoolSize();
    const hasConverged = waitedMs >= CONVERGENCE_MIN_WAIT_MS && poolSize >= CONVERGENCE_MIN_POOL_SIZE;
    if (hasConverged || waitedMs >= CONVERGENCE_MAX_WAIT_MS) return { poolSize, waitedMs };
    await sleep(CONVERGENCE_POLL_MS, clock);
  }
}
