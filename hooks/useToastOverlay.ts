import { useCallback, useEffect, useRef, useState } from 'react';
import { Animated } from 'react-native';

interface OverlayMessage {
  type: 'success' | 'info' | 'error';
  text: string;
}

const FADE_IN_MS = 250;
const SHOWN_MS = 3000;
const FADE_OUT_MS = 300;

/** A screen's own notice, for `ToastOverlay`: it fades in, stays a moment and fades out. A newer one takes its place. */
export function useToastOverlay() {
  const [message, setMessage] = useState<OverlayMessage | null>(null);
  const [opacity] = useState(() => new Animated.Value(0));
  const hiding = useRef<ReturnType<typeof setTimeout>>(undefined);

  useEffect(() => () => clearTimeout(hiding.current), []);

  const showToast = useCallback(
    (text: string, type: OverlayMessage['type']) => {
      const fade = (toValue: number, duration: number) =>
        Animated.timing(opacity, { toValue, duration, useNativeDriver: true });
      clearTimeout(hiding.current);
      setMessage({ type, text });
      opacity.setValue(0);
      fade(1, FADE_IN_MS).start();
      hiding.current = setTimeout(() => {
        fade(0, FADE_OUT_MS).start(({ finished }) => {
          if (finished) setMessage(null);
        });
      }, SHOWN_MS);
    },
    [opacity],
  );

  return { message, opacity, showToast };
}
