import { useEffect, useState } from 'react';
import { Animated } from 'react-native';
import type { WarmResumePhase } from '@/utils/dashboard';

const FADE_MS = 75;

export const warmResumeText = (shownPhase: WarmResumePhase): string =>
  shownPhase === 'recovering' ? '正在恢復保護連線' : '正在確認保護狀態';

/**
 * The phase that a line of text shows. It follows the real one at once, except that the line dips out and in again
 * when a warm resume first speaks up.
 */
export function useWarmResumeText(phase: WarmResumePhase, reducedMotion: boolean) {
  const [shownPhase, setShownPhase] = useState(phase);
  const [opacity] = useState(() => new Animated.Value(1));
  const dips = phase === 'crossfade' && !reducedMotion;
  if (!dips && shownPhase !== phase) setShownPhase(phase);

  useEffect(() => {
    if (!dips) return;
    const fadeTo = (toValue: number) => Animated.timing(opacity, { toValue, duration: FADE_MS, useNativeDriver: true });
    fadeTo(0).start(({ finished }) => {
      if (!finished) return;
      setShownPhase('crossfade');
      fadeTo(1).start();
    });
    return () => {
      opacity.stopAnimation();
      opacity.setValue(1);
    };
  }, [dips, opacity]);

  return { shownPhase, opacity };
}
