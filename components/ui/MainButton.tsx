import { LinearGradient } from 'expo-linear-gradient';
import { type ReactNode, useRef } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import {
  actionDisabled,
  actionGradient,
  BrandColors,
  minTouch,
  radius,
  shadows,
  space,
  theme,
  type,
} from '@/components/theme';

import { Spinner } from './Spinner';
import { Touchable, type TouchableProps } from './Touchable';

interface MainButtonProps extends Omit<TouchableProps, 'children' | 'onPress'> {
  label: string;
  /** While a returned promise is open, further taps are dropped. */
  onPress?: () => unknown;
  /** Work is under way: a spinner takes the label's place and taps are off. */
  busy?: boolean;
  /** "action" is the one thing that the screen is for, "plain" the way beside it, "danger" what cannot be undone. */
  tone?: 'action' | 'plain' | 'danger';
  /** Shown before the label. */
  icon?: ReactNode;
}

export function MainButton({
  label,
  onPress,
  busy = false,
  disabled,
  tone = 'action',
  icon,
  style,
  ...rest
}: MainButtonProps) {
  const press = useSingleFlight(onPress);
  const palette = theme();
  const off = busy || disabled === true;
  const shining = tone === 'action' && !off;
  const actionInk = off ? palette.primaryDark : palette.white;
  const ink = { action: actionInk, plain: palette.textSecondary, danger: palette.white }[tone];
  const fill = { action: actionGradient[1], plain: palette.card, danger: palette.danger }[tone];

  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityState={{ busy }}
      pressedStyle={styles.pressed}
      {...rest}
      disabled={off}
      onPress={press}
      style={[
        styles.button,
        { backgroundColor: fill },
        tone === 'plain' && { borderWidth: 1, borderColor: BrandColors.cardBorder },
        shining && shadows.raised,
        off && (tone === 'action' ? { backgroundColor: actionDisabled } : styles.dimmed),
        style,
      ]}
    >
      {shining && <LinearGradient colors={actionGradient} style={styles.gradient} />}
      {busy ? (
        <Spinner color={tone === 'danger' ? palette.white : palette.primaryDark} />
      ) : (
        <View style={styles.content}>
          {icon}
          <Text style={[styles.label, { color: ink }, shining && styles.lifted, tone === 'plain' && styles.quiet]}>
            {label}
          </Text>
        </View>
      )}
    </Touchable>
  );
}

function useSingleFlight(action: (() => unknown) | undefined): () => void {
  const running = useRef(false);
  return () => {
    if (running.current) return;
    const outcome = action?.();
    if (!(outcome instanceof Promise)) return;
    running.current = true;
    void outcome.finally(() => {
      running.current = false;
    });
  };
}

const styles = StyleSheet.create({
  button: {
    minHeight: minTouch + 6,
    borderRadius: radius.lg,
    paddingHorizontal: space.lg,
    paddingVertical: space.sm,
    alignItems: 'center',
    justifyContent: 'center',
  },
  gradient: { ...StyleSheet.absoluteFill, borderRadius: radius.lg },
  content: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: space.sm },
  label: { ...type.button, textAlign: 'center', flexShrink: 1 },
  quiet: { fontWeight: '500' },
  // White letters need a darker edge where the green is brightest.
  lifted: { textShadowColor: 'rgba(0, 84, 44, 0.45)', textShadowOffset: { width: 0, height: 1 }, textShadowRadius: 2 },
  pressed: { opacity: 0.92 },
  dimmed: { opacity: 0.5 },
});
