import type { Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import type { ContentPlaneProbeArgs } from '@/utils/probes/records';
import { getVpnProbeScope } from '@/utils/probes/scope';
import { isConnectionSwitchInFlight, subscribeConnectionSwitchState } from '@/utils/tunnel/connection-switch';
import type { Runs } from '../run';
import { createColdStart } from './cold-start';
import { followAppState } from './foreground';
import { createLiteProbe } from './lite';
import { createSlot } from './slot';

const THROTTLE_MS = 60_000;

/** Decides when a content probe runs. */
export function createScheduler(runs: Runs, clock: Clock) {
  const slot = createSlot(runs, clock);
  const coldStart = createColdStart(slot, clock);
  const runForegroundLiteProbe = createLiteProbe(slot, clock);
  let isSubscribed = false;
  /** The last request that was accepted, for reports and for the next return to the screen. It goes with its tunnel. */
  let lastArgs: ContentPlaneProbeArgs | null = null;
  /** The latest request made during a switch. */
  let deferred: ContentPlaneProbeArgs | null = null;
  /** A switch that fails may end on the old node, whose request it has meanwhile made us forget. */
  let beforeSwitch: ContentPlaneProbeArgs | null = null;

  function forgetTunnel(): void {
    coldStart.disarm();
    lastArgs = null;
    slot.release();
  }

  function remember(args: ContentPlaneProbeArgs): void {
    getVpnProbeScope().signal.addEventListener('abort', forgetTunnel, { once: true });
    lastArgs = args;
  }

  function beginSwitch(): void {
    beforeSwitch ??= lastArgs;
    deferred = null;
    runs.writeOffRun();
    coldStart.disarm();
    slot.reset();
  }

  function endSwitch(): void {
    if (!lastArgs && beforeSwitch) remember(beforeSwitch);
    const request = deferred;
    beforeSwitch = null;
    deferred = null;
    if (request && !isConnectionSwitchInFlight()) void probeContentPlane(request);
  }

  function reprobe(kind: 'full' | 'lite'): void {
    if (!lastArgs) return;
    void (kind === 'lite' ? runForegroundLiteProbe(lastArgs) : probeContentPlane({ ...lastArgs, trigger: 'manual' }));
  }

  function ensureSubscriptions(): void {
    if (isSubscribed) return;
    isSubscribed = true;
    subscribeConnectionSwitchState((inFlight) => (inFlight ? beginSwitch() : endSwitch()));
    followAppState({ runs, slot, coldStart, clock, lastArgs: () => lastArgs, reprobe });
  }

  function deferContentPlaneProbeUntilSwitchCompletes(args: ContentPlaneProbeArgs): void {
    deferred = args;
    logApp('info', '[ContentPlaneProbe] suppressed (node switch in-flight)', args);
  }

  /**
   * Asks for a content probe, of which one runs at a time. Resolves when the run that it started
   * or joined has ended, and at once when there is none to wait for. Never rejects.
   */
  async function probeContentPlane({ nodeId, protocol, trigger }: ContentPlaneProbeArgs): Promise<void> {
    if (!Number.isFinite(nodeId) || nodeId <= 0) return;
    const args = { nodeId, protocol, trigger };
    ensureSubscriptions();
    if (isConnectionSwitchInFlight()) return deferContentPlaneProbeUntilSwitchCompletes(args);

    remember(args);
    const running = slot.runInFlight();
    if (running) return running;
    if (trigger === 'manual') return slot.start(args);

    const sinceLastMs = clock.now() - slot.lastStart().full;
    if (sinceLastMs >= THROTTLE_MS) return coldStart.arm(args);
    logApp('info', '[ContentPlaneProbe] skipped (throttle)', { nodeId, sinceLastMs, trigger });
  }

  return {
    probeContentPlane,
    getLastProbeArgs: (): ContentPlaneProbeArgs | null => lastArgs && { ...lastArgs },
    getContentPlaneProbeEmitCount: slot.runCount,
  };
}
