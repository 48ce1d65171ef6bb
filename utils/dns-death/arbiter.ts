import { systemClock, type Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';

/** The cures for a tunnel whose names no longer resolve, the lighter first. Each says whether it was applied. */
interface DnsCures {
  /** Never rejects. */
  rotateFinalLeg(): Promise<boolean>;
  reconnect(): boolean;
}

const ACTIONS_APART_MS = 60_000;
/** Dead again so soon after a rotation, the resolver was not to blame. */
const RELAPSE_MS = 300_000;

/** Chooses the cure, and sees that only one is tried at a time. */
export function createDnsRecoveryArbiter(clock: Clock = systemClock) {
  let episode: { cures: DnsCures; isActing: boolean; actedAt: number; rotatedAt: number } | null = null;

  return {
    /** Starts over, for another connection. */
    reset(cures: DnsCures): void {
      episode = { cures, isActing: false, actedAt: -Infinity, rotatedAt: -Infinity };
    },

    async request(): Promise<void> {
      const own = episode;
      const now = clock.now();
      if (!own || own.isActing || now - own.actedAt < ACTIONS_APART_MS) return;
      own.actedAt = now;
      const isRelapse = now - own.rotatedAt <= RELAPSE_MS;
      if (!isRelapse) {
        own.isActing = true;
        const isRotated = await own.cures.rotateFinalLeg();
        own.isActing = false;
        if (isRotated) own.rotatedAt = clock.now();
        if (isRotated || own !== episode) return;
      }
      const accepted = own.cures.reconnect();
      logApp('warn', '[DnsRecovery] reconnect requested', { why: isRelapse ? 'dead_again' : 'not_rotated', accepted });
    },
  };
}
