import { memo } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { radius, space, theme, type } from '@/components/theme';

import { exhaustedGrey, transit } from './colors';
import { type ConnectState, pillTexts } from './state';

/** Says what a tap on the connect button does; touches go through it to the button. */
export const StatePill = memo(function StatePill({ state, exhausted }: { state: ConnectState; exhausted: boolean }) {
  const palette = theme();
  const busy = state === 'connecting' || state === 'disconnecting';
  const ground = {
    disconnected: exhausted ? exhaustedGrey : palette.connected,
    connecting: transit.ground,
    connected: palette.danger,
    disconnecting: transit.ground,
  }[state];
  return (
    <View
      pointerEvents="none"
      style={[
        styles.pill,
        { backgroundColor: ground, borderColor: busy ? transit.border : ground },
        { minWidth: state === 'disconnected' ? 144 : 128 },
      ]}
    >
      <View style={[styles.dot, { backgroundColor: busy ? transit.fill : palette.white }]} />
      <Text style={[type.strong, { color: busy ? transit.ink : palette.white }]}>{pillTexts[state]}</Text>
    </View>
  );
});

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
