import { useCallback, useEffect, useRef, useState } from 'react';
import { Animated } from 'react-native';
import { currentAppState, onAppStateChange } from '@/platform/app-state';

export interface ToastMessage {
  type: 'success' | 'info' | 'error';
  text: string;
}

/** In milliseconds. */
interface ToastTimes {
  fadeIn: number;
  shown: number;
  fadeOut: number;
}

const usualTimes: ToastTimes = { fadeIn: 250, shown: 3000, fadeOut: 300 };

/** A screen's own notice, for `ToastOverlay`: it fades in, stays a moment and fades out. A newer one takes its place. */
export function useToastOverlay({ fadeIn, shown, fadeOut } = usualTimes) {
  const [message, setMessage] = useState<ToastMessage | null>(null);
  const [opacity] = useState(() => new Animated.Value(0));
  const isShown = useRef(false);
  const hiding = useRef<ReturnType<typeof setTimeout>>(undefined);

  /** What is said in the background is there to be read when the user comes back. */
  const hideLater = useCallback(() => {
    clearTimeout(hiding.current);
    if (!isShown.current || currentAppState() === 'background') return;
    hiding.current = setTimeout(() => {
      isShown.current = false;
      Animated.timing(opacity, { toValue: 0, duration: fadeOut, useNativeDriver: true }).start(({ finished }) => {
        if (finished) setMessage(null);
      });
    }, shown);
  }, [opacity, shown, fadeOut]);

  useEffect(() => {
    const stopListening = onAppStateChange(hideLater);
    return () => {
      stopListening();
      clearTimeout(hiding.current);
    };
  }, [hideLater]);

  const showToast = useCallback(
    (text: string, type: ToastMessage['type']) => {
      isShown.current = true;
      setMessage({ type, text });
      opacity.setValue(0);
      Animated.timing(opacity, { toValue: 1, duration: fadeIn, useNativeDriver: true }).start();
      hideLater();
    },
    [opacity, fadeIn, hideLater],
  );

  return { message, opacity, showToast };
}
