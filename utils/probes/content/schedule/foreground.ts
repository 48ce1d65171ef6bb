/*
 * Ties the probe to the app's presence on the screen. Leaving writes off the run, frees the slot
 * and ends a waiting cold start; coming back picks a full run, a light one or none, and starts it
 * after a short delay. The two halves share only `away`, which is set on leaving and cleared on
 * return, so an 'active' without a departure does nothing.
 */
import { onAppStateChange } from '@/platform/app-state';
import { BRAND_FEATURES } from '@/utils/brand';
import type { Clock } from '@/utils/common/clock';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { decideForegroundReprobe, VPN609_MARKER } from '@/utils/probes/cleanup';
import type { ContentPlaneProbeArgs } from '@/utils/probes/records';
import type { Runs } from '../run';
import type { ColdStartProbe } from './cold-start';
import type { Slot } from './slot';

const REPROBE_DELAY_MS = 100;

interface Scheduled {
  runs: Runs;
  slot: Slot;
  coldStart: ColdStartProbe;
  clock: Clock;
  lastArgs(): ContentPlaneProbeArgs | null;
  /** Measures the node of the last request again. */
  reprobe(kind: 'full' | 'lite'): void;
}

/** From now on, leaving the screen frees the scheduler, and coming back measures again. */
export function followAppState({ runs, slot, coldStart, clock, lastArgs, reprobe }: Scheduled): void {
  /** While the app is away: whether it left a run behind. */
  let away: { wasInterrupted: boolean } | null = null;

  function leaveScreen(): void {
    // 'inactive' and 'background' may follow each other, and the second finds no run left, so the
    // earlier answer is kept. The call stands first because it also counts the departure.
    away = { wasInterrupted: runs.leaveScreen() || Boolean(away?.wasInterrupted) };
    // Freed before cutShort, which may start a run at once that needs the slot.
    slot.release();
    coldStart.cutShort();
    fireMarker('content-plane-probe-aborted-background', { hadInFlight: true });
    logApp('info', '[ContentPlaneProbe] aborted (background)', {});
  }

  /** Which probe the return to the screen calls for, if any. */
  function chooseReprobe(wasInterrupted: boolean): 'full' | 'lite' | null {
    // Asked before the check for a request, as it also reports and drops an overdue wait.
    const missedColdStart = coldStart.takeMissed();
    const args = lastArgs();
    fireMarker('content-plane-probe-resumed-foreground', { nodeId: args?.nodeId ?? 0 });
    if (!args) return null;
    const { nodeId, protocol } = args;
    logApp('info', '[ContentPlaneProbe] resumed (foreground)', { nodeId, protocol });

    const { foregroundProbeLite: isLite, foregroundProbeThrottleMs: throttleMs } = BRAND_FEATURES;
    // With light probes on, an interrupted run alone earns no full one; a missed first probe does.
    const recoverAborted = missedColdStart || (wasInterrupted && !isLite);
    const nowMs = clock.now();
    const lastProbeAtMs = Math.max(slot.lastStart().full, slot.lastStart().lite);
    const decision = decideForegroundReprobe({ nowMs, lastProbeAtMs, throttleMs, recoverAborted });

    const sinceLastMs = lastProbeAtMs ? nowMs - lastProbeAtMs : -1;
    const facts = { node_id: nodeId, since_last_ms: sinceLastMs, throttle_ms: throttleMs };
    if (decision === 'recover') logApp('info', `${VPN609_MARKER} a1_recover`, facts);
    if (decision === 'throttled') logApp('info', `${VPN609_MARKER} a1_throttled`, facts);
    if (wasInterrupted && !recoverAborted) logApp('info', '[VPN638] recover_as_lite', { decision, ...facts });

    if (decision === 'throttled') return null;
    // Only an ordinary 'run' can be light; a recovery is full.
    return decision === 'run' && isLite ? 'lite' : 'full';
  }

  onAppStateChange((state) => {
    if (state === 'background' || state === 'inactive') return leaveScreen();
    if (state !== 'active' || !away) return;
    const kind = chooseReprobe(away.wasInterrupted);
    away = null;
    if (kind) clock.setTimer(() => reprobe(kind), REPROBE_DELAY_MS);
  });
}
