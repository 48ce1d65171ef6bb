import {
  getConnectReachabilitySnapshot,
  resetConnectReachabilityTracker,
  type ConnectReachabilitySnapshot,
} from '@/utils/backend/connect-reachability';
import { sleepUnlessAborted } from '@/utils/common/deadline';
import { fireMarker } from '@/utils/fire-marker';
import { createVpnProbeAbortController, getVpnProbeScope } from '@/utils/probes/scope';
import { probeCompositeHealth } from './health-probe';

const LIVENESS_AFTER_MS = 15_000;

function classifyFailure(seen: ConnectReachabilitySnapshot): string {
  if (seen.backendFetchAllExhausted) return 'backend_unreachable';
  if (seen.dialFailObserved) return 'profile_rejected';
  return seen.boApiReachability === 'blocked' ? 'backend_blocked' : 'unknown';
}

async function reportLiveness(signal: AbortSignal): Promise<void> {
  await sleepUnlessAborted(LIVENESS_AFTER_MS, signal);
  if (signal.aborted) return;
  const health = await probeCompositeHealth(signal);
  if (!signal.aborted) fireMarker('sprint52-data-plane-liveness', { ...getConnectReachabilitySnapshot(), ...health });
}

/** Reports why a connect failed, or whether its tunnel really carries traffic. Nothing acts on either. */
export function createConnectAttempt() {
  let isClassed = false;
  let liveness: AbortController | null = null;

  function report(classify: (seen: ConnectReachabilitySnapshot) => string): void {
    if (isClassed) return;
    isClassed = true;
    const seen = getConnectReachabilitySnapshot();
    fireMarker('sprint51-connect-fail-class', { ...seen, fail_class: classify(seen) });
  }

  return {
    beginConnectAttempt(): void {
      isClassed = false;
      liveness?.abort();
      resetConnectReachabilityTracker();
    },

    noteConnectAttemptFailed: (): void => report(classifyFailure),

    noteConnectAttemptSucceeded(): void {
      report(() => 'none');
      liveness?.abort();
      const { controller, unlink } = createVpnProbeAbortController(getVpnProbeScope());
      liveness = controller;
      void reportLiveness(controller.signal).finally(unlink);
    },
  };
}
