/*
 * Draws one node inside an unfolded country, as a slice of the card that the group's head begins.
 * The props are split in two: what names and places the row is used here, and the node's state
 * goes on whole to the spoken label and to LatencyCell. A tap reports the region and changes
 * nothing by itself.
 */
import { memo } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { minTouch, space, theme, type } from '@/components/theme';
import { Touchable } from '@/components/ui';

import { cardSlice } from './card-slice';
import { LatencyCell } from './LatencyCell';
import { type NodeState, spokenState } from './node-state';

interface NodeRowProps extends NodeState {
  region: number;
  name: string;
  sub: string | undefined;
  groupName: string;
  inUseLabel: string;
  /** A switch to any node is under way. */
  locked: boolean;
  groupSelected: boolean;
  /**
   * Concerns the dividing line only; to cardSlice a row is never the first, since the head stands
   * above it.
   */
  first: boolean;
  last: boolean;
  onSelect: (region: number) => void;
}

/** A node of an unfolded country. */
export const NodeRow = memo(function NodeRow(props: NodeRowProps) {
  // A prop that is not part of NodeState must be named here, or it travels on in state.
  const { region, name, sub, groupName, inUseLabel, locked, groupSelected, first, last, onSelect, ...state } = props;
  const palette = theme();
  // A lock blocks taps on every row, but only an unavailable node is dimmed.
  const disabled = locked || !state.available;
  // A second line equal to the country's name would repeat the head, so it is not drawn; the
  // spoken label keeps it. For a node in use, the in-use label takes this line's place.
  const detail = sub !== groupName ? sub : undefined;
  return (
    <View style={cardSlice({ first: false, last, selected: groupSelected })}>
      <Touchable
        accessibilityLabel={`${name}${sub ? ` ${sub}` : ''}${spokenState(state, inUseLabel)}`}
        accessibilityState={{ selected: state.isSelected, disabled, busy: state.isSwitching }}
        disabled={disabled}
        onPress={() => onSelect(region)}
        style={[
          styles.row,
          state.isSelected && { backgroundColor: palette.primaryLightBg },
          !state.available && styles.dimmed,
        ]}
      >
        <View style={[styles.line, { backgroundColor: palette.divider }, first && styles.wide]} />
        <View style={styles.texts}>
          <Text style={[type.body, { color: palette.textPrimary }]}>{name}</Text>
          {state.isInUse ? (
            <Text style={[type.caption, { color: palette.primary }]}>{inUseLabel}</Text>
          ) : (
            detail && <Text style={[type.caption, { color: palette.textMuted }]}>{detail}</Text>
          )}
        </View>
        <LatencyCell {...state} />
      </Touchable>
    </View>
  );
});

/**
 * The line begins at 69, level with the row's text, and the first row's runs the full width to
 * part it from the head. Being absolute, it adds no height.
 */
const styles = StyleSheet.create({
  row: {
    minHeight: minTouch + 8,
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    paddingVertical: space.sm,
    paddingLeft: 69,
    paddingRight: space.md,
  },
  line: { position: 'absolute', top: 0, left: 69, right: 0, height: StyleSheet.hairlineWidth },
  wide: { left: 0 },
  texts: { flex: 1 },
  dimmed: { opacity: 0.54 },
});
