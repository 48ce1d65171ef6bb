/*
 * Draws the round connect button in layers: a glow, a tinted plate, a ring while something is
 * under way, and an icon for the state. What it shows and whether it can be pressed is decided by
 * its props; the press goes straight to onPress. The two moving parts, Pulse and LoaderRing, each
 * own an animated value, start a loop in an effect and put the value back when the loop ends.
 * Reduced motion stops both movements but leaves the ring visible.
 */
import { memo, type ReactNode, useEffect, useState } from 'react';
import { Animated, Easing, Image, StyleSheet, View } from 'react-native';
import { Circle, Path, Svg } from 'react-native-svg';

import { theme } from '@/components/theme';
import { Touchable } from '@/components/ui';

import { keloAssets } from '../assets';
import { BoltIcon, HexStarIcon, PowerIcon } from '../icons';
import { glowColors, transit } from './colors';
import { type ConnectState, type Glow, isAtWork } from './state';

/**
 * Time of one fade; down and up again make a pulse of 1240 ms.
 */
const PULSE_HALF_MS = 620;
const TURN_MS = 900;
const RING_WIDTH = 4;
/** The touch area goes on under the pill below the plate, which reads like a button too. */
const PILL_REACH = 28;

interface ConnectButtonProps {
  state: ConnectState;
  /** The plan's traffic is used up. */
  exhausted: boolean;
  glow: Glow;
  /** The app makes sure of the tunnel, or of what there is to use. */
  checking: boolean;
  /**
   * Side of the outer square, from which plate and icon take their sizes.
   */
  size: number;
  /**
   * Undefined leaves the button without a transform.
   */
  scale: Animated.Value | undefined;
  disabled: boolean;
  /** Not ready to be used yet. */
  waiting: boolean;
  label: string;
  reducedMotion: boolean;
  onPress: () => void;
}

/**
 * The memo holds only as long as the parent passes the same onPress; a new function at each render
 * draws the button again.
 */
export const ConnectButton = memo(function ConnectButton({
  state,
  exhausted,
  glow,
  checking,
  size,
  scale,
  disabled,
  waiting,
  label,
  reducedMotion,
  onPress,
}: ConnectButtonProps) {
  const palette = theme();
  const busy = isAtWork(state);
  // Plate and icon keep their share of the square: a size of 182 gives 146 and 58, a size of 150
  // gives 120 and 48.
  const plateSize = Math.round((size * 146) / 182);
  const iconSize = Math.round((size * 58) / 182);
  // Work under way goes before the connected colour; undefined leaves the plate in the colours of
  // its picture.
  const tint = busy ? transit.fill : state === 'connected' ? palette.connected : undefined;
  const square = { width: size, height: size };
  return (
    <Animated.View style={scale && { transform: [{ scale }] }}>
      <Touchable
        accessibilityLabel={label}
        accessibilityState={{ disabled, busy }}
        disabled={disabled}
        onPress={onPress}
        pressedStyle={styles.pressed}
        style={styles.reach}
      >
        <View style={[square, styles.button]}>
          <Image source={keloAssets.connectGlow} style={[StyleSheet.absoluteFill, square]} tintColor={glowColors[glow]} />
          <Image source={keloAssets.connectBase} style={{ width: plateSize, height: plateSize }} tintColor={tint} />
          {(busy || checking) && <LoaderRing size={plateSize + 14} still={reducedMotion} />}
          <View style={[StyleSheet.absoluteFill, styles.button]}>
            <Pulse running={busy && !reducedMotion}>
              {state === 'connected' && <HexStarIcon color={palette.white} size={iconSize} />}
              {busy && <BoltIcon color={palette.white} size={iconSize} />}
              {state === 'disconnected' && (
                <PowerIcon color={exhausted || waiting ? palette.iconDisabled : palette.primary} size={iconSize} />
              )}
            </Pulse>
          </View>
        </View>
      </Touchable>
    </Animated.View>
  );
});

function Pulse({ running, children }: { running: boolean; children: ReactNode }) {
  // Created once by the initialiser, so that a render in mid-pulse does not replace the value
  // being animated.
  const [opacity] = useState(() => new Animated.Value(1));
  useEffect(() => {
    if (!running) return;
    const fadeTo = (toValue: number) =>
      Animated.timing(opacity, { toValue, duration: PULSE_HALF_MS, useNativeDriver: true });
    // Ends at the opacity it began with, so the repeat shows no jump.
    const loop = Animated.loop(Animated.sequence([fadeTo(0.5), fadeTo(1)]));
    loop.start();
    return () => {
      // Stopping leaves the opacity wherever the fade was; without the reset the next icon could
      // stay half faded.
      loop.stop();
      opacity.setValue(1);
    };
  }, [running, opacity]);
  return <Animated.View style={{ opacity }}>{children}</Animated.View>;
}

/** Stands for work that goes on: a quarter of a ring that runs around the plate. */
function LoaderRing({ size, still }: { size: number; still: boolean }) {
  const [turn] = useState(() => new Animated.Value(0));
  useEffect(() => {
    if (still) return;
    // Linear, as an easing would slow the ring down at the seam of each turn.
    const loop = Animated.loop(
      Animated.timing(turn, { toValue: 1, duration: TURN_MS, easing: Easing.linear, useNativeDriver: true }),
    );
    loop.start();
    return () => {
      loop.stop();
      turn.setValue(0);
    };
  }, [still, turn]);

  const { primary, primaryLight } = theme();
  const middle = size / 2;
  // A stroke lies half outside its path. With a size of 134 the radius is 65, and the ring ends at
  // 67, just inside the drawing.
  const radius = middle - RING_WIDTH / 2;
  // Distance from the middle, across and up, to the points at 45 degrees where the arc begins and
  // ends.
  const corner = radius * Math.SQRT1_2;
  // The flags "0 1" choose the short way, clockwise, from upper left over the top to upper right.
  const topQuarter = `M${middle - corner} ${middle - corner}A${radius} ${radius} 0 0 1 ${middle + corner} ${middle - corner}`;
  const rotate = turn.interpolate({ inputRange: [0, 1], outputRange: ['0deg', '360deg'] });
  return (
    <View pointerEvents="none" style={[StyleSheet.absoluteFill, styles.button]}>
      <Animated.View style={{ transform: [{ rotate }] }}>
        <Svg fill="none" height={size} strokeLinecap="round" strokeWidth={RING_WIDTH} width={size}>
          <Circle cx={middle} cy={middle} r={radius} stroke={primaryLight} />
          <Path d={topQuarter} stroke={primary} />
        </Svg>
      </Animated.View>
    </View>
  );
}

/**
 * In "reach" the negative margin takes back what the padding adds, so the touch area grows while
 * the layout below stays put.
 */
const styles = StyleSheet.create({
  button: { alignItems: 'center', justifyContent: 'center' },
  reach: { paddingBottom: PILL_REACH, marginBottom: -PILL_REACH },
  pressed: { opacity: 0.9, transform: [{ scale: 0.97 }] },
});
