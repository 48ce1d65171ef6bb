/*
 * Draws one selectable node as a radio row with its name, status badge and latency. The caller
 * works out the three status flags, and the row derives its colours, spoken label and test ids
 * from them. Its props are plain values apart from `onSelect`, so `memo` can skip rows that did
 * not change as long as that callback keeps its identity.
 */
import { memo } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { radius, space, steadyDigits, theme, type } from '@/components/theme';
import { Badge, Icon, Touchable } from '@/components/ui';

/**
 * Both limits are exclusive: 99 ms is fast, 100 to 299 ms fair, and 300 ms or more slow.
 */
const FAST_BELOW_MS = 100;
const FAIR_BELOW_MS = 300;

/** A node that is being measured again keeps its last value. */
export function getLatencyText(latency: number | null, measuring: boolean): string {
  // Compared with null and not by truthiness, so a latency of 0 reads '0ms'.
  if (latency !== null) return `${latency}ms`;
  // The measuring flag matters only while there is no value yet.
  return measuring ? '測速中' : '---';
}

/**
 * Not told about measuring, so a first measurement is muted like an unknown latency, and a
 * repeated one keeps the colour of the last value.
 */
function getLatencyColor(latency: number | null): string {
  const { textMuted, connected, warning, danger } = theme();
  if (latency === null) return textMuted;
  if (latency < FAST_BELOW_MS) return connected;
  return latency < FAIR_BELOW_MS ? warning : danger;
}

interface NodeRowProps {
  id: number;
  testIdBase: string;
  nodeDisplayName: string;
  isActive: boolean;
  isConnectedToThis: boolean;
  /**
   * The caller sets this only for a row that is not the active one, so the two badges do not
   * appear together.
   */
  isPendingSwitch: boolean;
  latency: number | null;
  measuring: boolean;
  onSelect: (id: number) => unknown;
}

export const NodeRow = memo(function NodeRow(props: NodeRowProps) {
  const { id, testIdBase, nodeDisplayName, latency, measuring, onSelect } = props;
  const { isActive, isConnectedToThis, isPendingSwitch } = props;
  const palette = theme();
  const testID = `${testIdBase}.region.${id}`;
  // During a pending switch two rows look selected, the current node and the candidate; the badges
  // tell them apart.
  const selected = isActive || isPendingSwitch;
  // Used only when the row is selected; other rows take the card border.
  const border = isConnectedToThis ? palette.connectedBorder : palette.selectedBorder;
  // That pale green would make a radio look disabled.
  const accent = isConnectedToThis ? palette.connected : palette.selectedBorder;
  const latencyColor = getLatencyColor(latency);
  // The spoken label gathers the whole row in one string. Parts that do not apply are false and
  // get filtered out: a connected node A at 42 ms gives '節點 A, 已連線, 延遲 42ms', and an unknown
  // latency is left unsaid.
  const spoken = [
    `節點 ${nodeDisplayName}`,
    isConnectedToThis && '已連線',
    isPendingSwitch && '待切換',
    latency !== null && `延遲 ${latency}ms`,
  ];
  // The check icon is always laid out and merely turns transparent, so the latency column does not
  // shift when a node connects.
  return (
    <Touchable
      accessibilityLabel={spoken.filter(Boolean).join(', ')}
      accessibilityRole="radio"
      accessibilityState={{ selected, checked: selected }}
      onPress={() => onSelect(id)}
      style={[styles.row, { borderColor: selected ? border : palette.cardBorder, backgroundColor: palette.card }]}
      testID={testID}
    >
      <View style={[styles.radio, { borderColor: selected ? accent : palette.radioInactive }]}>
        {selected && <View style={[styles.radioDot, { backgroundColor: accent }]} />}
      </View>
      <View style={styles.words}>
        <Text numberOfLines={2} style={[styles.name, { color: palette.textPrimary }]}>
          {nodeDisplayName}
        </Text>
        {isConnectedToThis && <Badge label="已連線" testID={`${testID}.connectedTag`} tone="good" />}
        {isPendingSwitch && <Badge label="待切換" testID={`${testID}.pendingTag`} />}
      </View>
      <View style={styles.end}>
        <View style={[styles.latencyDot, { backgroundColor: latencyColor }]} />
        <Text style={[styles.latency, { color: latencyColor }]} testID={`${testID}.latency`}>
          {getLatencyText(latency, measuring)}
        </Text>
        <Icon color={isConnectedToThis ? palette.connected : 'transparent'} name="check-circle" size={18} />
      </View>
    </Touchable>
  );
});

/**
 * The name may shrink and wrap to two lines, so a long one does not push the badge or the latency
 * out of the row.
 */
const styles = StyleSheet.create({
  row: {
    minHeight: 54,
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    paddingLeft: space.md,
    paddingRight: 12,
    paddingVertical: space.xs,
    borderWidth: 1.5,
    borderRadius: radius.lg,
  },
  radio: { width: 20, height: 20, alignItems: 'center', justifyContent: 'center', borderWidth: 2, borderRadius: 10 },
  radioDot: { width: 10, height: 10, borderRadius: 5 },
  words: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: space.sm },
  name: { ...type.strong, flexShrink: 1 },
  end: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  latencyDot: { width: 6, height: 6, borderRadius: 3 },
  // One width for all, so that the dots stand in a column.
  latency: { ...type.label, ...steadyDigits, minWidth: 44, fontWeight: '600' },
});
