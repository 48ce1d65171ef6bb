import { logApp } from '@/utils/logger';
import type { ContentPlaneProbeArgs } from '@/utils/probes/records';
import {
  bindVpnProbeScopeCancellation,
  dropContentProbeRunHandle,
  getVpnProbeScope,
  setContentProbeScheduleReset,
} from '@/utils/probes/scope';
import { isConnectionSwitchInFlight, subscribeConnectionSwitchState } from '@/utils/tunnel/connection-switch';
import { probeState } from '../state';
import { armColdStart, disarmColdStart } from './cold-start';
import { followAppState } from './foreground';
import { lastStart, releaseSlot, runInFlight, startRun } from './slot';

const THROTTLE_MS = 60_000;

let isSubscribed = false;
/** The latest request made during a switch. */
let deferred: ContentPlaneProbeArgs | null = null;
/** A switch that fails may end on the old node, whose request it has meanwhile made us forget. */
let beforeSwitch: ContentPlaneProbeArgs | null = null;

/** Keeps the request for reports and for the next return to the screen, until the present tunnel goes. */
function remember(args: ContentPlaneProbeArgs): void {
  bindVpnProbeScopeCancellation(getVpnProbeScope());
  probeState.lastArgs = args;
}

function forgetTunnel(): void {
  disarmColdStart();
  probeState.lastArgs = null;
  releaseSlot();
}

function cancelContentPlaneProbeForSwitch(): void {
  dropContentProbeRunHandle();
  disarmColdStart();
  Object.assign(lastStart, { full: 0, lite: 0 });
  releaseSlot();
}

function beginSwitch(): void {
  beforeSwitch ??= probeState.lastArgs;
  deferred = null;
  cancelContentPlaneProbeForSwitch();
}

function endSwitch(): void {
  if (!probeState.lastArgs && beforeSwitch) remember(beforeSwitch);
  const request = deferred;
  beforeSwitch = null;
  deferred = null;
  if (request && !isConnectionSwitchInFlight()) void probeContentPlane(request);
}

function ensureSubscriptions(): void {
  if (isSubscribed) return;
  isSubscribed = true;
  setContentProbeScheduleReset(forgetTunnel);
  subscribeConnectionSwitchState((inFlight) => (inFlight ? beginSwitch() : endSwitch()));
  followAppState(probeContentPlane);
}

function deferContentPlaneProbeUntilSwitchCompletes(args: ContentPlaneProbeArgs): void {
  deferred = args;
  logApp('info', '[ContentPlaneProbe] suppressed (node switch in-flight)', args);
}

/**
 * Asks for a content probe, of which one runs at a time. Resolves when the run that it started
 * or joined has ended, and at once when there is none to wait for. Never rejects.
 */
export async function probeContentPlane({ nodeId, protocol, trigger }: ContentPlaneProbeArgs): Promise<void> {
  if (!Number.isFinite(nodeId) || nodeId <= 0) return;
  const args = { nodeId, protocol, trigger };
  ensureSubscriptions();
  if (isConnectionSwitchInFlight()) return deferContentPlaneProbeUntilSwitchCompletes(args);

  remember(args);
  const running = runInFlight();
  if (running) return running;
  if (trigger === 'manual') return startRun(args);

  const sinceLastMs = Date.now() - lastStart.full;
  if (sinceLastMs >= THROTTLE_MS) return armColdStart(args);
  logApp('info', '[ContentPlaneProbe] skipped (throttle)', { nodeId, sinceLastMs, trigger });
}
