/** What a return to the foreground does about a measurement that is due again. */
export function decideForegroundReprobe(state: {
  nowMs: number;
  lastProbeAtMs: number;
  throttleMs: number;
  recoverAborted: boolean;
}): 'recover' | 'throttled' | 'run' {
  if (state.recoverAborted) return 'recover';
  return state.nowMs - state.lastProbeAtMs < state.throttleMs ? 'throttled' : 'run';
}

/** Asked before each piece of a batch; once it has said no, it says no for good. */
export type ScopeWorkerGate = () => boolean;

export function createScopeWorkerGate(isActive: () => boolean, onStop: () => void): ScopeWorkerGate {
  let stopped = false;
  return () => {
    if (stopped) return false;
    if (isActive()) return true;
    stopped = true;
    try {
      onStop();
    } catch {
      // The stop only tells of itself; the batch ends either way.
    }
    return false;
  };
}
