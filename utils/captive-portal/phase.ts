import { guarded } from '@/utils/common/guarded';
import type { Stop } from '@/utils/common/timers';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';

type CaptivePhase = 'idle' | 'confirmed' | 'pausing' | 'paused' | 'resuming';
type PauseListener = (isPaused: boolean) => void;

export const STATE_MARKER = 'captive-portal-js-state';
/** A native signal may get lost, and must not keep the gate shut for good. */
const CONFIRMED_LIFE_MS = 600_000;
const GATE_MARKER_EVERY_MS = 30_000;

/** How far the handling of a portal has come, and the gate that holds tickets and reconnects back meanwhile. */
export function createPhase() {
  const pauseListeners = new Set<PauseListener>();
  let phase: CaptivePhase = 'idle';
  let enteredAt = 0;
  let gateSkipCount = 0;
  let lastGateLogAt = -Infinity;

  /** From the start of a pause to the end of its resume, nobody else may open or close the tunnel. */
  const isPaused = (): boolean => phase === 'pausing' || phase === 'paused' || phase === 'resuming';

  function setPhase(to: CaptivePhase, why: string): void {
    if (to === phase) return;
    logApp('info', '[CaptivePortal] phase change', { from: phase, to, why });
    const wasPaused = isPaused();
    phase = to;
    enteredAt = Date.now();
    if (isPaused() !== wasPaused) [...pauseListeners].forEach((listener) => guarded(() => listener(!wasPaused)));
  }

  return {
    setPhase,
    getPhase: (): CaptivePhase => phase,
    isPaused,
    is: (...phases: CaptivePhase[]): boolean => phases.includes(phase),

    onPauseChange(listener: PauseListener): Stop {
      pauseListeners.add(listener);
      return () => void pauseListeners.delete(listener);
    },

    /** A resume is not held back: it needs a ticket itself. */
    isGateActive(): boolean {
      const hasLapsed = phase === 'confirmed' && Date.now() - enteredAt > CONFIRMED_LIFE_MS;
      if (hasLapsed) setPhase('idle', 'confirmed_ttl_fail_open');
      return phase !== 'idle' && phase !== 'resuming';
    },

    /** Counts work that the gate held back, and answers whether this skip was reported. */
    noteGateSkip(detail: string): boolean {
      gateSkipCount += 1;
      const now = Date.now();
      if (now - lastGateLogAt < GATE_MARKER_EVERY_MS) return false;
      lastGateLogAt = now;
      fireMarker(STATE_MARKER, { phase: 'gate', outcome: 'suppressed', detail, skip_count: gateSkipCount });
      return true;
    },
  };
}

export type Phase = ReturnType<typeof createPhase>;
