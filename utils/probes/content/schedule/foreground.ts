import { onAppStateChange } from '@/platform/app-state';
import { BRAND_FEATURES } from '@/utils/brand';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { decideForegroundReprobe, VPN609_MARKER } from '@/utils/probes/cleanup';
import type { ContentPlaneProbeArgs } from '@/utils/probes/records';
import { dropContentProbeRunHandle } from '@/utils/probes/scope';
import { probeState } from '../state';
import { cutColdStartShort, takeMissedColdStart } from './cold-start';
import { runForegroundLiteProbe } from './lite';
import { lastStart, releaseSlot } from './slot';

const REPROBE_DELAY_MS = 100;

function leaveScreen(): void {
  probeState.leftForeground = true;
  releaseSlot();
  cutColdStartShort();
  fireMarker('content-plane-probe-aborted-background', { hadInFlight: true });
  logApp('info', '[ContentPlaneProbe] aborted (background)', {});
}

/** Which probe the return to the screen calls for, if any. */
function chooseReprobe(wasInterrupted: boolean): 'full' | 'lite' | null {
  const missedColdStart = takeMissedColdStart();
  const { lastArgs } = probeState;
  fireMarker('content-plane-probe-resumed-foreground', { nodeId: lastArgs?.nodeId ?? 0 });
  if (!lastArgs) return null;
  const { nodeId, protocol } = lastArgs;
  logApp('info', '[ContentPlaneProbe] resumed (foreground)', { nodeId, protocol });

  const { foregroundProbeLite: isLite, foregroundProbeThrottleMs: throttleMs } = BRAND_FEATURES;
  const recoverAborted = missedColdStart || (wasInterrupted && !isLite);
  const nowMs = Date.now();
  const lastProbeAtMs = Math.max(lastStart.full, lastStart.lite);
  const decision = decideForegroundReprobe({ nowMs, lastProbeAtMs, throttleMs, recoverAborted });

  const facts = { node_id: nodeId, since_last_ms: lastProbeAtMs ? nowMs - lastProbeAtMs : -1, throttle_ms: throttleMs };
  if (decision === 'recover') logApp('info', `${VPN609_MARKER} a1_recover`, facts);
  if (decision === 'throttled') logApp('info', `${VPN609_MARKER} a1_throttled`, facts);
  if (wasInterrupted && !recoverAborted) logApp('info', '[VPN638] recover_as_lite', { decision, ...facts });

  if (decision === 'throttled') return null;
  return decision === 'run' && isLite ? 'lite' : 'full';
}

/** From now on, leaving the screen frees the scheduler, and coming back measures again. */
export function followAppState(request: (args: ContentPlaneProbeArgs) => Promise<void>): void {
  /** While the app is away: whether it left a run behind. */
  let away: { wasInterrupted: boolean } | null = null;

  function reprobe(kind: 'full' | 'lite'): void {
    const { lastArgs } = probeState;
    if (!lastArgs) return;
    void (kind === 'lite' ? runForegroundLiteProbe(lastArgs) : request({ ...lastArgs, trigger: 'manual' }));
  }

  onAppStateChange((state) => {
    if (state === 'background' || state === 'inactive') {
      away = { wasInterrupted: dropContentProbeRunHandle() || Boolean(away?.wasInterrupted) };
      leaveScreen();
    } else if (state === 'active' && away) {
      const kind = chooseReprobe(away.wasInterrupted);
      away = null;
      if (kind) setTimeout(() => reprobe(kind), REPROBE_DELAY_MS);
    }
  });
}
