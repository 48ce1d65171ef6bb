import { Animated, StyleSheet, View } from 'react-native';

import { ToastBox } from '@/components/shell/ToastBox';
import { theme } from '@/components/theme';
import type { ToastMessage } from '@/hooks/useToastOverlay';

/** A screen's own notice. The screen owns and animates the opacity, from 0 to 1. */
export function ToastOverlay({ message, opacity }: { message: ToastMessage | null; opacity: Animated.Value }) {
  if (!message) return null;
  const { toastSuccess, toastInfo, toastError } = theme();
  const color = { success: toastSuccess, info: toastInfo, error: toastError }[message.type];
  return (
    <Animated.View pointerEvents="none" style={[styles.layer, { opacity }]}>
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
