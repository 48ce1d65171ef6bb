import { createAlarm } from './alarm';
import type { Context } from './context';
import type { MemberRtClearReason } from './types';

export const MEMBER_RT_AUTO_RELEASE_MS = 600_000;

const REASONS = { same: 'same-ticket', fetch: 'fetch-failed' } as const;

type Kind = keyof typeof REASONS;

/** The line counts as unavailable, and nothing triggers. A service that was out of reach is tried again later. */
export function createRed({ clock, markers, act }: Context) {
  const release = createAlarm(clock);
  let red: Kind | null = null;

  function clear(reason: MemberRtClearReason): void {
    release.clear();
    if (!red) return;
    red = null;
    markers.send('line', { state: 'available', reason });
    act({ action: 'clear-red', reason });
  }

  const autoRelease = (): void => clear('auto-release');

  return {
    clear,
    kind: (): Kind | null => red,
    due: release.due,
    catchUp: autoRelease,
    dispose: release.dispose,

    light(kind: Kind): void {
      const reason = REASONS[kind];
      red = kind;
      if (kind === 'fetch') release.set(clock.now() + MEMBER_RT_AUTO_RELEASE_MS, autoRelease);
      markers.send('line', { state: 'unavailable', reason });
      act({ action: 'light-red', reason });
    },
  };
}

export type Red = ReturnType<typeof createRed>;
