import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import type { RefreshFlightResult } from './outcome';

interface Flight {
  result: Promise<RefreshFlightResult>;
  sharedByN: number;
}

let flight: Flight | null = null;

/**
 * Lets one legacy refresh run at a time, whoever starts it: a refresh token is good for one
 * use. Later callers share the running refresh, and their own function does not run.
 */
export function withRefreshInFlightCoordination(
  firstCaller: string,
  refresh: () => Promise<RefreshFlightResult>,
): Promise<RefreshFlightResult> {
  if (flight) {
    flight.sharedByN += 1;
    return flight.result;
  }
  const startedAt = Date.now();
  const run = async (): Promise<RefreshFlightResult> => {
    const summary = () => ({ firstCaller, durationMs: Date.now() - startedAt, sharedByN: own.sharedByN });
    try {
      const result = await refresh();
      logApp('info', '[RefreshCoordinator] refresh 完成', summary());
      return result;
    } catch (error) {
      logApp('error', '[RefreshCoordinator] refresh 失敗', { ...summary(), errorMessage: errorMessage(error) });
      throw error;
    } finally {
      flight = null;
    }
  };
  logApp('info', '[RefreshCoordinator] refresh triggered', { firstCaller });
  const own: Flight = { sharedByN: 0, result: Promise.resolve().then(run) };
  flight = own;
  return own.result;
}
