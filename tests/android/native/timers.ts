import type { Runtime } from './runtime';

export const FRAME_MS = 16;
/** Not 0: a scroll view would take the first touches for the end of a fling. */
const UPTIME_AT_START_MS = 60_000;

type Work = (...given: unknown[]) => void;

/**
 * The script's timers. Android runs them only while something keeps the app awake, be it its
 * screen or a headless task; those that fell due meanwhile fire at the next waking.
 */
export function playTimers({ define, later, clock }: Runtime) {
  const running = new Set<number>();
  const overdue: (() => void)[] = [];
  const bootedAt = clock.now() - UPTIME_AT_START_MS;
  const uptime = () => clock.now() - bootedAt;
  const keepers = new Set<object>();
  let lastId = 0;

  function start(work: () => void, delayMs: number, repeats: boolean): number {
    const id = ++lastId;
    // Never 0: a timer that sets itself again would hold the time for ever.
    const wait = () => later(fire, Math.max(1, Math.round(delayMs) || 0));
    function fire(): void {
      if (!running.has(id)) return;
      if (keepers.size === 0) return void overdue.push(fire);
      if (repeats) wait();
      else running.delete(id);
      work();
    }
    running.add(id);
    wait();
    return id;
  }

  const stop = (id: number) => void running.delete(id);

  define({
    setTimeout: (work: Work, delayMs: number, ...given: unknown[]) => start(() => work(...given), delayMs, false),
    setInterval: (work: Work, delayMs: number, ...given: unknown[]) => start(() => work(...given), delayMs, true),
    requestAnimationFrame: (work: Work) => start(() => work(uptime()), FRAME_MS, false),
    clearTimeout: stop,
    clearInterval: stop,
    cancelAnimationFrame: stop,
    nativePerformanceNow: uptime,
  });

  return {
    /** Returns what lets the app sleep again. */
    keepAwake(): () => void {
      const keeper = {};
      keepers.add(keeper);
      for (const fire of overdue.splice(0)) later(fire);
      return () => void keepers.delete(keeper);
    },
  };
}
