import { printTrail } from './print-trail';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn(), flush: jest.fn() } }));
jest.mock('@/utils/logs/report', () => ({ reportLogs: async () => undefined, provideReportSources: jest.fn() }));
jest.mock('@/platform/push', () => ({ push: null }));

interface Drill {
  /** Writes into `trail` what a reader of its failure needs. */
  playSeed(seed: number, trail: string[]): Promise<void>;
}

/** One test a seed. The drill is loaded afresh for each: the services keep state for a whole process. */
export function testSeeds(usualSeeds: string, load: () => Drill): void {
  const [first = 1, last = first] = (process.env['DRILL_SEEDS'] ?? usualSeeds).split('-').map(Number);

  afterEach(() => {
    jest.clearAllTimers();
    jest.restoreAllMocks();
    jest.useRealTimers();
  });

  test.each(Array.from({ length: last - first + 1 }, (_, index) => first + index))('seed %d', async (seed) => {
    jest.resetModules();
    // It outlives the modules, and would keep every seed's phone and service in memory.
    Reflect.deleteProperty(globalThis, '__tavmoTokenManager');
    const trail: string[] = [];
    await load()
      .playSeed(seed, trail)
      .catch((error: unknown) => {
        throw new Error(`DRILL_SEEDS=${seed} plays this again.\n${String(error)}\n\n${trail.join('\n')}`);
      });
    printTrail(seed, trail.join('\n'));
  });
}
