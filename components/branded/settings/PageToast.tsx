/*
 * Draws a notice near the page's foot, moved by an animated value that the caller owns and runs.
 * It ignores touches, so what lies beneath stays usable.
 */
import { Animated, StyleSheet } from 'react-native';

import { ToastBox } from '@/components/shell/ToastBox';
import { space, theme } from '@/components/theme';
import { useReducedMotion } from '@/hooks/useReducedMotion';

export const pageToastTimes = { fadeIn: 180, shown: 1600, fadeOut: 180 };
const RISE = 12;

/** A short notice that rises into its place above the page's foot. */
export function PageToast({ text, opacity }: { text: string; opacity: Animated.Value }) {
  const rise = useReducedMotion() ? 0 : RISE;
  // One value drives both effects: at an opacity of 0.5 the box is 6 points below its place. With
  // reduced motion both ends are 0 and it only fades.
  const translateY = opacity.interpolate({ inputRange: [0, 1], outputRange: [rise, 0] });
  return (
    <Animated.View pointerEvents="none" style={[styles.place, { opacity, transform: [{ translateY }] }]}>
      <ToastBox color={theme().toastInfo} kind="info" text={text} />
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  place: { position: 'absolute', left: space.lg, right: space.lg, bottom: space.md, alignItems: 'center' },
});
