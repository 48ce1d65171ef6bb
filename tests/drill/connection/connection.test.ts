/**
 * Throws random taps and faults at a connection, so quickly that they land inside each other's waits.
 *
 *   DRILL_SEEDS=1-2000 npx jest drill/connection            other seeds
 *   DRILL_SEEDS=17 DRILL_LOG=1 npx jest drill/connection    one seed again, with the app's log between the moves
 */
import type * as Play from './play';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn(), flush: jest.fn() } }));
jest.mock('@/utils/logs/report', () => ({ reportLogs: async () => undefined, provideReportSources: jest.fn() }));
jest.mock('@/platform/push', () => ({ push: null }));

const [first = 1, last = first] = (process.env['DRILL_SEEDS'] ?? '1-40').split('-').map(Number);

afterEach(() => {
  jest.clearAllTimers();
  jest.restoreAllMocks();
  jest.useRealTimers();
});

test.each(Array.from({ length: last - first + 1 }, (_, index) => first + index))('seed %d', async (seed) => {
  jest.resetModules();
  const trail: string[] = [];
  await jest
    .requireActual<typeof Play>('./play')
    .playSeed(seed, trail)
    .catch((error: unknown) => {
      throw new Error(`DRILL_SEEDS=${seed} plays this again.\n${String(error)}\n\n${trail.join('\n')}`);
    });
});
