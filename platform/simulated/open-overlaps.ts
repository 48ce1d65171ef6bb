import type { EngineClock } from './host';

/** After so long the app has given an open up, and may well begin another. */
const GIVEN_UP_MS = 60_000;

/** Counts the opens that the app asked for while it still waited for an earlier one. */
export function createOpenOverlaps(clock: EngineClock) {
  const unanswered = new Set<{ at: number }>();
  let count = 0;

  return {
    watch(opening: Promise<unknown>): void {
      const call = { at: clock.now() };
      if ([...unanswered].some(({ at }) => call.at - at < GIVEN_UP_MS)) count += 1;
      unanswered.add(call);
      const answered = () => void unanswered.delete(call);
      opening.then(answered, answered);
    },
    count: () => count,
  };
}
