/*
 * Gives a page a `showToast` function and the `toast` element that it must render. The text
 * decides whether the element exists, while one animated value drives its opacity and its rise. A
 * timer starts the way out, and the text is cleared only when that animation has run to its end.
 */
import { useEffect, useRef, useState } from 'react';
import { Animated, StyleSheet } from 'react-native';

import { ToastBox } from '@/components/shell/ToastBox';
import { space, theme } from '@/components/theme';
import { useReducedMotion } from '@/hooks/useReducedMotion';

const MOVE_MS = 180;
const LIFE_MS = 1600;
const RISE = 12;

/** A short notice above the page's foot; a newer one takes its place at once. */
export function usePageToast() {
  const [text, setText] = useState<string | null>(null);
  // Made once and kept in state, so that a new render does not restart the movement.
  const [shown] = useState(() => new Animated.Value(0));
  const hiding = useRef<ReturnType<typeof setTimeout>>(undefined);
  const reducedMotion = useReducedMotion();
  useEffect(() => () => clearTimeout(hiding.current), []);

  const move = (toValue: number) => Animated.timing(shown, { toValue, duration: MOVE_MS, useNativeDriver: true });

  function showToast(message: string) {
    // Without this the timer of the previous notice would hide the new one early.
    clearTimeout(hiding.current);
    setText(message);
    move(1).start();
    // Counted from the call, so the rise is included: the way out starts at 1600 ms and ends at
    // about 1780.
    hiding.current = setTimeout(() => {
      // A toast that comes meanwhile interrupts this, and stays.
      move(0).start(({ finished }) => finished && setText(null));
    }, LIFE_MS);
  }

  const translateY = shown.interpolate({ inputRange: [0, 1], outputRange: [reducedMotion ? 0 : RISE, 0] });
  const toast = text !== null && (
    <Animated.View pointerEvents="none" style={[styles.place, { opacity: shown, transform: [{ translateY }] }]}>
      <ToastBox color={theme().toastInfo} kind="info" text={text} />
    </Animated.View>
  );
  return { showToast, toast };
}

const styles = StyleSheet.create({
  place: { position: 'absolute', left: space.lg, right: space.lg, bottom: space.md, alignItems: 'center' },
});
