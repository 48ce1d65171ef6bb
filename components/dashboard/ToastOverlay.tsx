/*
 * Lays a toast over a screen without catching touches. The caller supplies both the message and
 * the animated opacity; no timer or animation is started here.
 */
import { Animated, StyleSheet, View } from 'react-native';

import { ToastBox } from '@/components/shell/ToastBox';
import { theme } from '@/components/theme';
import type { ToastMessage } from '@/hooks/useToastOverlay';

interface ToastOverlayProps {
  message: ToastMessage | null;
  /** The screen owns and animates it, from 0 to 1. */
  opacity: Animated.Value;
  /** Moves it down, below what it must not cover. */
  top?: number;
}

/** A screen's own notice. */
export function ToastOverlay({ message, opacity, top }: ToastOverlayProps) {
  // Without a message nothing is mounted, whatever the opacity, so a caller that fades out has to
  // keep the message until the fade has ended.
  if (!message) return null;
  const { toastSuccess, toastInfo, toastError } = theme();
  const color = { success: toastSuccess, info: toastInfo, error: toastError }[message.type];
  // Only an undefined top is skipped: a top of 0 still replaces the sheet's 60.
  return (
    <Animated.View pointerEvents="none" style={[styles.layer, { opacity }, top !== undefined && { top }]}>
      <View style={styles.toast}>
        <ToastBox color={color} kind={message.type} text={message.text} testID="toast.message" />
      </View>
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  layer: {
    position: 'absolute',
    top: 60,
    left: 20,
    right: 20,
    zIndex: 50,
    alignItems: 'center',
  },
  toast: { maxWidth: 340 },
});
