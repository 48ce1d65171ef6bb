import { useEffect, useState } from 'react';
import { Animated, Easing } from 'react-native';
import type { WarmResumePhase } from '@/utils/dashboard';
import { useReducedMotion } from './useReducedMotion';

export const WARM_RESUME_HOLD_MS = 600;
export const WARM_RESUME_PROGRESS_MS = 800;
export const WARM_RESUME_RECOVERING_MS = 2000;
const GIVE_UP_MS = 30_000;
const PULSE_HALF_MS = 110;
const PULSE_SCALE = 1.06;

interface WarmResumeUi {
  phase: WarmResumePhase;
  /** Scale of the connect button: 1 at rest, with a short pulse when the tunnel is confirmed. */
  confirmationScale: Animated.Value;
  /** Starts over; answers whether a warm resume runs. */
  begin(shouldRun: boolean): boolean;
  /** The tunnel is up. */
  confirm(): void;
  /** The tunnel could not be confirmed. */
  recover(): void;
  cancel(): void;
}

/** The steps of a warm resume in time. Late calls judge by the phase of now, not by that of a past render. */
class WarmResume {
  readonly scale = new Animated.Value(1);
  reducedMotion = false;
  private phase: WarmResumePhase = 'idle';
  private beganAt = 0;
  private timers: ReturnType<typeof setTimeout>[] = [];

  constructor(private readonly showPhase: (phase: WarmResumePhase) => void) {}

  readonly begin = (shouldRun: boolean): boolean => {
    this.cancel();
    if (!shouldRun) return false;
    this.beganAt = Date.now();
    this.enter('hold');
    this.enterAt('crossfade', WARM_RESUME_HOLD_MS);
    this.enterAt('confirming', WARM_RESUME_PROGRESS_MS);
    this.enterAt('recovering', WARM_RESUME_RECOVERING_MS);
    this.enterAt('idle', GIVE_UP_MS);
    return true;
  };

  readonly confirm = (): void => {
    if (this.phase === 'idle') return;
    this.clearTimers();
    this.at(WARM_RESUME_HOLD_MS, () => {
      this.enter('idle');
      this.scale.setValue(1);
      if (!this.reducedMotion) this.pulse();
    });
  };

  readonly recover = (): void => {
    // Before that time, the step that `begin` set leads there.
    if (this.phase !== 'idle' && this.elapsed() >= WARM_RESUME_RECOVERING_MS) this.enter('recovering');
  };

  readonly cancel = (): void => {
    this.clearTimers();
    this.rest();
    this.enter('idle');
  };

  rest(): void {
    this.scale.stopAnimation();
    this.scale.setValue(1);
  }

  private elapsed(): number {
    return Date.now() - this.beganAt;
  }

  private enter(phase: WarmResumePhase): void {
    this.phase = phase;
    this.showPhase(phase);
  }

  private enterAt(phase: WarmResumePhase, sinceBegin: number): void {
    this.at(sinceBegin, () => this.enter(phase));
  }

  private at(sinceBegin: number, step: () => void): void {
    this.timers.push(setTimeout(step, Math.max(0, sinceBegin - this.elapsed())));
  }

  private clearTimers(): void {
    this.timers.forEach(clearTimeout);
    this.timers = [];
  }

  private pulse(): void {
    const half = { duration: PULSE_HALF_MS, useNativeDriver: true };
    Animated.sequence([
      Animated.timing(this.scale, { ...half, toValue: PULSE_SCALE, easing: Easing.out(Easing.ease) }),
      Animated.timing(this.scale, { ...half, toValue: 1, easing: Easing.in(Easing.ease) }),
    ]).start();
  }
}

/** What the dashboard shows while it makes sure of a tunnel that was up when the app went to the background. */
export function useWarmResumeUi(): WarmResumeUi {
  const [phase, setPhase] = useState<WarmResumePhase>('idle');
  const [resume] = useState(() => new WarmResume(setPhase));
  const reducedMotion = useReducedMotion();
  useEffect(() => {
    resume.reducedMotion = reducedMotion;
    if (reducedMotion) resume.rest();
  }, [resume, reducedMotion]);
  useEffect(() => resume.cancel, [resume]);
  const { begin, confirm, recover, cancel } = resume;
  return { phase, confirmationScale: resume.scale, begin, confirm, recover, cancel };
}
