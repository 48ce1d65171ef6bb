import { guarded } from '@/utils/common/guarded';
import type { MemberAutoRecoverOptions } from './options';
import { createWatch, type Watch } from './watch';

export const MEMBER_AUTO_RECOVER_ROUND_WINDOW_MS = 600_000;
export const MEMBER_AUTO_RECOVER_ROUND_CAP = 3;

/** For a sign-out to find them. */
const armedWatches = new Set<Watch>();

export function notifyMemberAutoRecoverLogout(): void {
  [...armedWatches].forEach((watch) => watch.cancel('logout'));
}

/** After a reconnect has given up, connects once more as soon as the network is back and the app is in front. */
export function createMemberAutoRecover(options: MemberAutoRecoverOptions) {
  const { clock } = options;
  let watch: Watch | null = null;
  let roundTimes: number[] = [];

  function refuse(reason: string, nodeId: number | null, more?: object): void {
    const fields = { outcome: 'cancelled', reason, nodeId, since_arm_ms: -1, ...more };
    guarded(() => options.onMarker('member_auto_recover', fields));
  }

  return {
    arm({ nodeId }: { nodeId: number | null }): void {
      watch?.cancel('rearmed');
      roundTimes = roundTimes.filter((at) => clock.now() - at < MEMBER_AUTO_RECOVER_ROUND_WINDOW_MS);
      const rounds = roundTimes.length;
      if (rounds >= MEMBER_AUTO_RECOVER_ROUND_CAP) return refuse('round_cap', nodeId, { rounds });

      const own = createWatch(nodeId, options, () => {
        armedWatches.delete(own);
        watch = null;
      });
      watch = own;
      armedWatches.add(own);
      own.start();
    },

    cancel: (reason: string): void => watch?.cancel(reason),

    /** Says why there will be no recovery, also when none was armed. */
    decline: (reason: string): void => (watch ? watch.cancel(reason) : refuse(reason, null)),

    onAppStateChange: (appState: string): void => watch?.onAppStateChange(appState),

    /** The owner counts the rounds: only it knows whether a connect really began. */
    noteRoundIssued: (): void => void roundTimes.push(clock.now()),

    resetRounds(): void {
      roundTimes = [];
    },

    isArmed: (): boolean => watch !== null,
  };
}

export type MemberAutoRecover = ReturnType<typeof createMemberAutoRecover>;
