import { captivePortalState } from '@/utils/captive-portal';
import { stopAll, type Stop } from '@/utils/common/timers';
import { hasTerminalCloseSinceLastOpen, onTerminalClose } from '@/utils/tunnel/tunnel-op';
import type { Supervision } from '../supervision';
import { handleTrigger } from '../triggers';
import type { ReconnectState } from '../types';

const ANY_STATE: readonly ReconnectState[] = ['connected', 'detecting', 'reconnecting', 'suspended', 'failed'];

/** Whoever takes the tunnel need not know of its supervisor, whose next attempt would undo a close. */
export function subscribeTunnelTaken(supervision: Supervision): Stop {
  function giveWay(): void {
    supervision.episode.cutOff();
    supervision.leaveDetecting();
  }

  /** What ran before has been cut off, so nobody knows how the tunnel is. */
  const goOn = () => void handleTrigger(supervision, 'heartbeat', ANY_STATE);

  const unsubscribe = onTerminalClose((moment) => {
    if (moment === 'begins') return giveWay();
    // After a close that failed, the tunnel still wants looking after.
    if (hasTerminalCloseSinceLastOpen()) supervision.stop();
    else goOn();
  });
  const stopWatching = captivePortalState.onPauseChange((isPaused) => {
    if (isPaused) return supervision.episode.standBack();
    // The portal is still there when the pause has been refused. Otherwise whoever ended it has the tunnel.
    if (captivePortalState.getPhase() === 'confirmed') goOn();
    else supervision.episode.cutOff();
  });
  return stopAll(unsubscribe, stopWatching);
}
