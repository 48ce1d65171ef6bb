import { useCallback, useEffect, useRef, useState } from 'react';
import { Animated } from 'react-native';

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
  const hiding = useRef<ReturnType<typeof setTimeout>>(undefined);

  useEffect(() => () => clearTimeout(hiding.current), []);

  const showToast = useCallback(
    (text: string, type: ToastMessage['type']) => {
      const fade = (toValue: number, duration: number) =>
        Animated.timing(opacity, { toValue, duration, useNativeDriver: true });
      clearTimeout(hiding.current);
      setMessage({ type, text });
      opacity.setValue(0);
      fade(1, fadeIn).start();
      hiding.current = setTimeout(() => {
        fade(0, fadeOut).start(({ finished }) => {
          if (finished) setMessage(null);
        });
      }, shown);
    },
    [opacity, fadeIn, shown, fadeOut],
  );

  return { message, opacity, showToast };
}
