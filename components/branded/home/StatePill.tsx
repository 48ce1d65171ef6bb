/*
 * Draws the pill with a dot or spinner and the text for the current state. The text depends on the
 * state alone, while the colours also depend on the waiting and exhausted flags.
 */
import { memo } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { radius, space, theme, type } from '@/components/theme';
import { Spinner } from '@/components/ui';

import { exhaustedGrey, notReady, transit } from './colors';
import { type ConnectState, pillTexts } from './state';

interface StatePillProps {
  state: ConnectState;
  /**
   * Matters for the colour in states that are neither under way nor shown in red.
   */
  exhausted: boolean;
  /** The button takes no taps yet. */
  waiting: boolean;
}

/** Says what a tap on the connect button does; touches go through it to the button. */
export const StatePill = memo(function StatePill(props: StatePillProps) {
  const { state, waiting } = props;
  const { ground, border, ink, fill } = colorsOf(props);
  return (
    <View
      pointerEvents="none"
      style={[
        styles.pill,
        { backgroundColor: ground, borderColor: border, minWidth: state === 'disconnected' ? 144 : 128 },
      ]}
    >
      {waiting ? <Spinner color={fill} /> : <View style={[styles.dot, { backgroundColor: fill }]} />}
      <Text style={[type.strong, { color: ink }]}>{pillTexts[state]}</Text>
    </View>
  );
});

/**
 * The order of the checks sets the precedence: waiting hides the state, and a change under way
 * hides an exhausted plan.
 */
function colorsOf({ state, exhausted, waiting }: StatePillProps) {
  if (waiting) return notReady;
  if (state === 'connecting' || state === 'disconnecting') return transit;
  const { connected, danger, white } = theme();
  // Red marks the states connected and restoring; of the rest, an exhausted plan gets grey.
  const ground = state === 'connected' || state === 'restoring' ? danger : exhausted ? exhaustedGrey : connected;
  // Border and ground share a colour, so the edge does not show but still takes its width.
  return { ground, border: ground, ink: white, fill: white };
}

const styles = StyleSheet.create({
  pill: {
    minHeight: 34,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.sm,
    paddingHorizontal: space.md,
    borderRadius: radius.pill,
    borderWidth: 1,
  },
  dot: { width: 7, height: 7, borderRadius: 4 },
});
