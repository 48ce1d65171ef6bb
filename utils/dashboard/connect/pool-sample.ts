/*
 * Waits 20 seconds after a first connect has opened, then fires a single marker with the pool's
 * size and how long ago it changed. The timer is armed by 'opened' and cleared by 'closed' or by
 * the returned stop, so a tunnel that goes down early leaves no sample.
 */
import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { fireMarker } from '@/utils/fire-marker';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';

const POOL_SAMPLE_MS = 20_000;

/** Notes once after a connect how the engine's pool of ways out has grown. */
export function samplePoolAfterConnect({ store, clock, events }: DashboardContext): Stop {
  const timer = createTimerSlot(clock);

  function armMemberPoolSample(winnerNode: number, openStartedAtMs: number): void {
    timer.set(POOL_SAMPLE_MS, () => {
      // Read when the timer fires, so a switch made in those 20 seconds shows as node_changed.
      const { isVpnConnected, memberConnectedNodeId } = store.get();
      if (!isVpnConnected) return;
      fireMarker('vpn575-member-pool-after-connect', {
        winner_node: winnerNode,
        pool_size: vedo().getUrltestPoolSize(),
        ms_since_open: Math.max(0, clock.now() - openStartedAtMs),
        pool_last_grew_ms_ago: vedo().getPoolMutatedAgeMs(),
        node_changed: memberConnectedNodeId !== winnerNode,
      });
    });
  }

  return stopAll(
    events.on('opened', ({ road, nodeId, openStartedAtMs = clock.now() }) => {
      if (road === 'first_connect') armMemberPoolSample(nodeId, openStartedAtMs);
    }),
    events.on('closed', timer.clear),
    timer.clear,
  );
}
