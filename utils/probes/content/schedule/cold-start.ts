import { currentAppState } from '@/platform/app-state';
import type { Clock, Timer } from '@/utils/common/clock';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import {
  isVpnLikelyAliveSync,
  triggerCronetProbeOnce,
  triggerForegroundSnapshotProbeOnce,
  triggerPlayerRenderProbeOnce,
  triggerReadoutDetectorVectorOnce,
  triggerUidAttributionProbeOnce,
} from '@/utils/probes/native';
import type { ContentPlaneProbeArgs } from '@/utils/probes/records';
import { getAppSessionId } from '@/utils/telemetry/app-session';
import { presentTunnel } from '../tunnel';
import type { Slot } from './slot';

/** A fresh tunnel is still choosing its leg. */
const DEBOUNCE_MS = 5000;
const MISSED_AFTER_MS = DEBOUNCE_MS + 3000;

interface ColdStart {
  args: ContentPlaneProbeArgs;
  armedAt: number;
  /** Null once the app has left the screen: its return makes up for the run. */
  timer: Timer | null;
}

/** The first probe of a connection, which waits a little. */
export function createColdStart(slot: Slot, clock: Clock) {
  /** Null once the probe has started. */
  let waiting: ColdStart | null = null;

  function emitColdStartProbeMarker(
    reason: 'debounce' | 'fired' | 'rescheduled' | 'background_abort' | 'frozen_timeout_missed',
    { args, armedAt }: ColdStart,
  ): void {
    fireMarker('sprint39-coldstart-probe-fired', {
      session_id: getAppSessionId(),
      node_id: args.nodeId,
      debounce_ms: DEBOUNCE_MS,
      dropped_reason: reason,
      scheduled_delta_ms: clock.now() - armedAt,
      vpn_alive: isVpnLikelyAliveSync(),
      app_state_at_fire: currentAppState(),
    });
  }

  async function runColdStartProbeBody(coldStart: ColdStart, reason: 'fired' | 'rescheduled'): Promise<void> {
    const tunnel = presentTunnel(clock);
    waiting = null;
    emitColdStartProbeMarker(reason, coldStart);
    await slot.start(coldStart.args);
    if (!(await tunnel.isUp())) return;
    triggerCronetProbeOnce();
    triggerPlayerRenderProbeOnce();
    triggerReadoutDetectorVectorOnce();
    triggerUidAttributionProbeOnce();
    triggerForegroundSnapshotProbeOnce();
  }

  function stopTimer(coldStart: ColdStart | null): void {
    if (coldStart?.timer) clock.clearTimer(coldStart.timer);
  }

  function disarm(): void {
    stopTimer(waiting);
    waiting = null;
  }

  return {
    disarm,

    arm(args: ContentPlaneProbeArgs): void {
      const { nodeId, trigger } = args;
      slot.reserve();
      const data = { nodeId, debounceMs: DEBOUNCE_MS };
      logApp('info', '[ContentPlaneProbe] skipped (cold-start debounce)', { ...data, trigger });
      fireMarker('content-plane-probe-cold-start-debounce', data);
      const timer = clock.setTimer(() => void runColdStartProbeBody(coldStart, 'fired'), DEBOUNCE_MS);
      const coldStart: ColdStart = { args, armedAt: clock.now(), timer };
      waiting = coldStart;
      emitColdStartProbeMarker('debounce', coldStart);
    },

    /** Timers stop while the app is off the screen, so the wait ends here: with a run, if the tunnel is ready for one. */
    cutShort(): void {
      if (!waiting?.timer) return;
      stopTimer(waiting);
      waiting.timer = null;
      emitColdStartProbeMarker('background_abort', waiting);
      if (isVpnLikelyAliveSync()) void runColdStartProbeBody(waiting, 'rescheduled');
    },

    /** Whether the connection still lacks its first probe. One that is long overdue is told of once. */
    takeMissed(): boolean {
      if (!waiting) return false;
      if (clock.now() - waiting.armedAt > MISSED_AFTER_MS) {
        emitColdStartProbeMarker('frozen_timeout_missed', waiting);
        disarm();
      }
      return true;
    },
  };
}

export type ColdStartProbe = ReturnType<typeof createColdStart>;
