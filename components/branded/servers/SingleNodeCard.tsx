/*
 * Draws a country that has a single node as one complete card, joining the flag and title of a
 * group's head with the latency and selection of a node row. The node's state is passed on whole
 * to the spoken label and to LatencyCell. A tap reports the region, and the caller carries out the
 * switch.
 */
import { memo } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { space, theme, type } from '@/components/theme';
import { Touchable } from '@/components/ui';

import { type KeloFlagCode } from '../assets';
import { keloGroupFlagAsset } from '../country-groups';
import { FlagBadge } from '../FlagBadge';
import { cardSlice } from './card-slice';
import { LatencyCell } from './LatencyCell';
import { type NodeState, spokenState } from './node-state';

/** No-break spaces and a word joiner keep the mark in one piece. */
const SELECTED_MARK = '\u00A0·\u00A0已\u2060选';

interface SingleNodeCardProps extends NodeState {
  region: number;
  name: string;
  groupName: string;
  code: KeloFlagCode | null;
  inUseLabel: string;
  /** A switch to any node is under way. */
  locked: boolean;
  minHeight: number;
  onSelect: (region: number) => void;
}

/** A country with one node: the card is the node. */
export const SingleNodeCard = memo(function SingleNodeCard(props: SingleNodeCardProps) {
  // What is left over in state must be just the fields of NodeState, so any further prop has to be
  // taken out here.
  const { region, name, groupName, code, inUseLabel, locked, minHeight, onSelect, ...state } = props;
  const { isSelected, isInUse, available, isSwitching } = state;
  const palette = theme();
  // During a switch every card refuses taps, yet only an unavailable one is dimmed.
  const disabled = locked || !available;
  // The title already shows the country, so a node of the same name gets the line count instead of
  // a repetition.
  const subtitle = name === groupName ? '1 条线路' : name;
  const accent = { color: palette.primary };
  // The second line depends on two flags. In use but not selected, the in-use label replaces the
  // subtitle. Selected only, the mark follows the subtitle, within two lines. With both, the
  // in-use label goes on a new line after the mark, which is why a third line is allowed.
  return (
    <View style={cardSlice({ first: true, last: true, selected: isSelected })}>
      <Touchable
        accessibilityLabel={`${groupName} ${subtitle}${spokenState(state, inUseLabel)}`}
        accessibilityState={{ selected: isSelected, disabled, busy: isSwitching }}
        disabled={disabled}
        onPress={() => onSelect(region)}
        style={[
          styles.card,
          { minHeight },
          isSelected && { backgroundColor: palette.primaryLightBg },
          !available && styles.dimmed,
        ]}
      >
        <FlagBadge source={keloGroupFlagAsset({ code })} />
        <View style={styles.texts}>
          <Text style={[type.strong, { color: palette.textPrimary }]}>{groupName}</Text>
          {isInUse && !isSelected ? (
            <Text style={[type.label, accent]}>{inUseLabel}</Text>
          ) : (
            <Text numberOfLines={isInUse ? 3 : 2} style={[type.label, { color: palette.textMuted }]}>
              {subtitle}
              {isSelected && <Text style={accent}>{SELECTED_MARK + (isInUse ? `\n${inUseLabel}` : '')}</Text>}
            </Text>
          )}
        </View>
        <LatencyCell {...state} />
      </Touchable>
    </View>
  );
});

/**
 * Gap and padding equal those of GroupHead, so that both kinds of card line up in the list.
 */
const styles = StyleSheet.create({
  card: { flexDirection: 'row', alignItems: 'center', gap: 14, paddingHorizontal: space.md, paddingVertical: 12 },
  texts: { flex: 1, gap: 1 },
  dimmed: { opacity: 0.54 },
});
