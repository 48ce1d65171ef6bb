import type { Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import type { ContentPlaneProbeArgs, ProbedNode } from '@/utils/probes/records';
import { getVpnProbeScope } from '@/utils/probes/scope';
import { isConnectionSwitchInFlight, subscribeConnectionSwitchState } from '@/utils/tunnel/connection-switch';
import type { Runs } from '../run';
import { presentTunnel } from '../tunnel';
import { createColdStart } from './cold-start';
import { followAppState } from './foreground';
import { createLiteProbe } from './lite';
import { createSlot } from './slot';

const THROTTLE_MS = 60_000;

const isNode = ({ nodeId }: ProbedNode) => Number.isFinite(nodeId) && nodeId > 0;

/** Decides when a content probe runs. */
export function createScheduler(runs: Runs, clock: Clock) {
  const slot = createSlot(runs, clock);
  const coldStart = createColdStart(slot, clock);
  const runForegroundLiteProbe = createLiteProbe(slot, clock);
  let isSubscribed = false;
  /** The last request that was accepted, for reports and for the next return to the screen. */
  let lastArgs: ContentPlaneProbeArgs | null = null;
  /** The latest request made during a switch. */
  let deferred: ContentPlaneProbeArgs | null = null;
  /** A switch that fails may leave the old tunnel up, whose request it has meanwhile made us forget. */
  let beforeSwitch: ContentPlaneProbeArgs | null = null;

  function forgetTunnel(): void {
    coldStart.disarm();
    lastArgs = null;
    deferred = null;
    slot.release();
  }

  /** What is remembered of a tunnel goes with it. */
  function forgetWithTunnel(): void {
    getVpnProbeScope().signal.addEventListener('abort', forgetTunnel, { once: true });
  }

  function remember(args: ContentPlaneProbeArgs): void {
    forgetWithTunnel();
    lastArgs = args;
  }

  async function restore(args: ContentPlaneProbeArgs): Promise<void> {
    if ((await presentTunnel(clock).state()) !== 'gone' && !lastArgs) remember(args);
  }

  function beginSwitch(): void {
    beforeSwitch ??= lastArgs;
    deferred = null;
    runs.writeOffRun();
    coldStart.disarm();
    slot.reset();
  }

  function endSwitch(): void {
    const [request, former] = [deferred, beforeSwitch];
    deferred = null;
    beforeSwitch = null;
    if (request) void probeContentPlane(request);
    else if (former && !lastArgs) void restore(former);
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
    forgetWithTunnel();
    deferred = args;
    logApp('info', '[ContentPlaneProbe] suppressed (node switch in-flight)', args);
  }

  /**
   * Asks for a content probe, of which one runs at a time. Resolves when the run that it started
   * or joined has ended, and at once when there is none to wait for. Never rejects.
   */
  async function probeContentPlane({ nodeId, protocol, trigger }: ContentPlaneProbeArgs): Promise<void> {
    const args = { nodeId, protocol, trigger };
    if (!isNode(args)) return;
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

  /**
   * For a tunnel that has opened in the place of another and gets no probe of its own, as after a change
   * of network. From then on reports and returns to the screen measure this one.
   */
  function noteReopenedTunnel({ nodeId, protocol }: ProbedNode): void {
    const args: ContentPlaneProbeArgs = { nodeId, protocol, trigger: 'manual' };
    if (!isNode(args)) return;
    ensureSubscriptions();
    remember(args);
  }

  return {
    probeContentPlane,
    noteReopenedTunnel,
    getLastProbeArgs: (): ContentPlaneProbeArgs | null => lastArgs && { ...lastArgs },
    getContentPlaneProbeEmitCount: slot.runCount,
  };
}
