import { StyleSheet, Text, View } from 'react-native';

import { steadyDigits, theme, type } from '@/components/theme';
import { Spinner } from '@/components/ui';

import { type NodeState } from './node-state';

const ORANGE = '#ff9800';
const GREY = '#9aa6b5';

/** How fast a node answers; a tick follows for the one that the member picked. */
export function LatencyCell({ isSwitching, isSelected, available, latencyText, latencyTier }: NodeState) {
  const { primary } = theme();
  const color = available ? { fast: primary, fair: ORANGE, slow: GREY }[latencyTier] : GREY;
  return (
    <View style={styles.cell}>
      {isSwitching ? (
        <Spinner />
      ) : (
        <Text numberOfLines={1} style={[type.label, steadyDigits, styles.text, { color }]}>
          {available ? latencyText : '不可用'}
        </Text>
      )}
      <Text style={[type.strong, styles.tick, { color: primary }]}>{isSelected && '✓'}</Text>
    </View>
  );
}

const styles = StyleSheet.create({
  cell: { flexDirection: 'row', alignItems: 'center', justifyContent: 'flex-end', gap: 4, minWidth: 76 },
  // As wide as the sign that unfolds a country, so that all latencies stand in one column.
  tick: { minWidth: 20, textAlign: 'center' },
  text: { fontWeight: '600' },
});
