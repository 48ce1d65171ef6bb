import { systemClock, type Clock } from '@/utils/common/clock';
import { within } from '@/utils/common/deadline';

/** A run older than this no longer holds up the next one, so that a request that hangs cannot block for ever. */
export const INFLIGHT_STALE_MS = 60_000;

interface FlightAnswer {
  /** "fetch": a new run. "joined": the run in flight is shared. "queued": one more run follows it. */
  outcome: 'fetch' | 'joined' | 'queued';
  promise: Promise<void>;
}

export interface SingleFlight {
  /** With `fresh`, a run that already began does not do: the caller gets one that begins after it. */
  run(key: string, task: () => Promise<unknown>, options?: { fresh?: boolean }, at?: number): FlightAnswer;
}

interface Flight {
  key: string;
  at: number;
  promise: Promise<void>;
}

export function createSingleFlight(
  { staleMs = INFLIGHT_STALE_MS }: { staleMs?: number } = {},
  clock: Clock = systemClock,
): SingleFlight {
  let current: Flight | null = null;

  function start(key: string, task: () => Promise<unknown>, at: number): Promise<void> {
    const flight: Flight = { key, at, promise: Promise.resolve() };
    const fly = async () => {
      try {
        await task();
      } finally {
        // A newer run may have taken the place of this one.
        if (current === flight) current = null;
      }
    };
    current = flight;
    flight.promise = fly();
    return flight.promise;
  }

  async function runAfter(before: Flight, key: string, task: () => Promise<unknown>, at: number): Promise<void> {
    const staleAt = before.at + staleMs;
    const settled = () => false;
    const isStale = await within(before.promise.then(settled, settled), Math.max(0, staleAt - at), true, clock);
    const now = clock.now();
    // Of several callers who waited, the first starts the new run and the others join it.
    return run(key, task, {}, isStale ? Math.max(now, staleAt) : now).promise;
  }

  const run: SingleFlight['run'] = (key, task, { fresh = false } = {}, at = clock.now()) => {
    const isLive = current?.key === key && at >= current.at && at - current.at < staleMs;
    if (!current || !isLive) return { outcome: 'fetch', promise: start(key, task, at) };
    if (!fresh) return { outcome: 'joined', promise: current.promise };
    return { outcome: 'queued', promise: runAfter(current, key, task, at) };
  };

  return { run };
}
