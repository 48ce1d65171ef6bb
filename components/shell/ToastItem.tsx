/*
 * Animates one notice and times its removal, while the list itself belongs to the parent. An
 * effect follows the app state: each change cancels the running timers, and outside the background
 * it starts the entry and a full new lifetime. Removal is reported through onRemove, from the
 * timer or from a tap.
 */
import { useEffect, useState } from 'react';
import { Animated, Pressable, useColorScheme } from 'react-native';

import { column } from '@/components/theme';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { currentAppState, onAppStateChange } from '@/platform/app-state';
import { stopAll } from '@/utils/common/timers';
import { type ToastType } from '@/utils/notices/toast';

import { ToastBox } from './ToastBox';

export interface ToastRecord {
  id: string;
  message: string;
  type: ToastType;
}

/**
 * The lifetime includes the exit: the fade begins at 3000 - 200 = 2800 ms and ends as the notice
 * is removed.
 */
const LIFE_MS = 3000;
const LEAVE_MS = 200;
const ENTER_MS = 300;
const RISE = 20;

/** White text reads on each of them. */
const COLORS: Record<'light' | 'dark', Partial<Record<string, string>> & { other: string }> = {
  light: { error: '#c8281d', success: '#047a40', warning: '#946c00', info: '#1f5fbf', other: '#5b6c80' },
  dark: { error: '#a8201a', success: '#04602f', warning: '#7d5c00', info: '#194e9c', other: '#40536a' },
};

/** Comes down into its place, stays three seconds in all, and goes at once when it is tapped. */
export function ToastItem({ toast, onRemove }: { toast: ToastRecord; onRemove: (id: string) => void }) {
  const { id, message, type } = toast;
  // Lazy initial state keeps the same animated values across renders, so a re-render does not
  // restart the movement.
  const [opacity] = useState(() => new Animated.Value(0));
  const [offset] = useState(() => new Animated.Value(-RISE));
  const reducedMotion = useReducedMotion();
  const colors = COLORS[useColorScheme() === 'dark' ? 'dark' : 'light'];

  useEffect(() => {
    // The native driver supports opacity and transforms but not layout properties, so an animated
    // height or margin would not work here.
    const useNativeDriver = true;
    let timers: ReturnType<typeof setTimeout>[] = [];
    const stopTimers = () => timers.forEach(clearTimeout);

    // What is said in the background is there to be read when the user comes back.
    function follow(appState: string): void {
      // Without this, timers from before the change would still run and could remove the notice in
      // the background or cut its new lifetime short.
      stopTimers();
      // A notice seen for 2900 ms before the app went away gets another 3000 ms on return, not the
      // remaining 100.
      if (appState === 'background') return;
      Animated.timing(opacity, { toValue: 1, duration: ENTER_MS, useNativeDriver }).start();
      Animated.spring(offset, { toValue: 0, useNativeDriver }).start();
      const leave = () => {
        Animated.timing(opacity, { toValue: 0, duration: LEAVE_MS, useNativeDriver }).start();
        Animated.timing(offset, { toValue: -RISE, duration: LEAVE_MS, useNativeDriver }).start();
      };
      timers = [setTimeout(leave, LIFE_MS - LEAVE_MS), setTimeout(() => onRemove(id), LIFE_MS)];
    }

    // Handles the present state by hand, and the subscription below takes care of later changes.
    follow(currentAppState());
    return stopAll(onAppStateChange(follow), stopTimers);
  }, [id, offset, onRemove, opacity]);

  // Reduced motion drops the slide but keeps the fade. The pressable is not an accessible element
  // itself, which leaves the box inside as the one that is announced.
  return (
    <Animated.View style={[column, { opacity, transform: reducedMotion ? [] : [{ translateY: offset }] }]}>
      <Pressable accessible={false} onPress={() => onRemove(id)}>
        <ToastBox color={colors[type] ?? colors.other} kind={type} text={message} />
      </Pressable>
    </Animated.View>
  );
}
