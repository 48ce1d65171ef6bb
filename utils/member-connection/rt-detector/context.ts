/*
 * Gives the detector's parts one shared connection, marker channel and first-fetch flag, and wraps
 * the owner's callbacks. Yes-or-no questions go through one helper that takes a throw for a no,
 * and `hindrance` joins those answers to the connection's state and generation.
 */
import { asFiniteNumber } from '@/utils/common/check';
import { guarded } from '@/utils/common/guarded';
import { createConnection } from './connection';
import { createMarkers } from './markers';
import type { MemberRtAction, MemberRtDetectorOptions } from './types';

export type Hindrance = 'not-connected' | 'teardown' | 'busy';

/** What all parts of a detector share, and their only way to its owner, whose failures must not reach them. */
export function createContext(options: MemberRtDetectorOptions) {
  const connection = createConnection(options.legs);
  const markers = createMarkers(options, connection);
  let awaitingFirst = false;
  let errorReported = false;

  function ask(where: 'isBusy' | 'isTeardown'): boolean {
    try {
      return options[where]?.() === true;
    } catch {
      // Sent once per detector, whichever question failed, since a busy owner is asked again every
      // second.
      if (!errorReported) markers.send('error', { where });
      errorReported = true;
      return false;
    }
  }

  return {
    clock: options.clock,
    connection,
    markers,
    act: (action: MemberRtAction): void => guarded(() => options.act(action)),
    // NaN becomes 0.5 and 7 becomes 1, so delays stay within their span.
    random: (): number => Math.min(1, Math.max(0, asFiniteNumber(options.random()) ?? 0.5)),
    isBusy: (): boolean => ask('isBusy'),

    /** Why neither a line counts nor a fetch of that generation may run now. */
    hindrance(generation = connection.generation): Hindrance | null {
      if (connection.state === 'disconnected') return 'not-connected';
      // A plan of generation 3 is refused in generation 4, even when the tunnel is connected
      // again.
      if (connection.state === 'teardown' || generation !== connection.generation) return 'teardown';
      if (ask('isTeardown')) return 'teardown';
      return ask('isBusy') ? 'busy' : null;
    },

    isAwaitingFirst: (): boolean => awaitingFirst,

    setAwaitingFirst(next: boolean): void {
      if (next === awaitingFirst) return;
      awaitingFirst = next;
      guarded(() => options.onAwaitingChange?.(next));
    },
  };
}

export type Context = ReturnType<typeof createContext>;
