/*
 * Draws the head of a country's card in the server list: flag, name, number of lines and a
 * chevron. Whether it is open is decided by the caller; a tap only reports the key. The outline
 * comes from cardSlice, which lets the head and the node rows beneath it look like one card.
 */
import { memo } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { space, theme, type } from '@/components/theme';
import { IconImage, Touchable } from '@/components/ui';

import { type KeloFlagCode, keloIcons } from '../assets';
import { keloGroupFlagAsset } from '../country-groups';
import { FlagBadge } from '../FlagBadge';
import { cardSlice } from './card-slice';

interface GroupHeadProps {
  groupKey: string;
  name: string;
  code: KeloFlagCode | null;
  count: number;
  open: boolean;
  selectedName: string | undefined;
  inUseName: string | undefined;
  minHeight: number;
  /**
   * Gets the group's key, so one unchanging function can serve all heads and memo can spare those
   * whose props stay the same.
   */
  onToggle: (key: string) => void;
}

/** A country with several nodes; a tap unfolds them. */
export const GroupHead = memo(function GroupHead(props: GroupHeadProps) {
  const { groupKey, name, code, count, open, selectedName, inUseName, minHeight, onToggle } = props;
  const palette = theme();
  const lines = `${count} 条线路`;
  // Only undefined means that no node of this group is selected.
  const selected = selectedName !== undefined;
  // The selected node comes before the one in use: if both names are given, only the selected one
  // is shown and spoken.
  const marks = selected ? `已选：${selectedName}` : inUseName !== undefined ? `使用中：${inUseName}` : null;
  // An open head is not the last slice, so that its lower edge stays joined to the rows that
  // follow.
  return (
    <View style={cardSlice({ first: true, last: !open, selected })}>
      <Touchable
        accessibilityLabel={`${name} ${lines}${marks ? ` ${marks}` : ''}`}
        accessibilityState={{ expanded: open }}
        onPress={() => onToggle(groupKey)}
        style={[styles.head, { minHeight }]}
      >
        <FlagBadge source={keloGroupFlagAsset({ code })} />
        <View style={styles.texts}>
          <Text style={[type.strong, { color: palette.textPrimary }]}>{name}</Text>
          <Text style={[type.label, { color: palette.textMuted }]}>
            {lines}
            {marks && <Text style={{ color: palette.primary }}>{` · ${marks}`}</Text>}
          </Text>
        </View>
        <IconImage size={20} source={keloIcons['ui003-chevron-right']} style={open ? styles.up : styles.down} />
      </Touchable>
    </View>
  );
});

/**
 * One chevron image serves both states: turned down while closed, up while open.
 */
const styles = StyleSheet.create({
  head: { flexDirection: 'row', alignItems: 'center', gap: 14, paddingHorizontal: space.md, paddingVertical: 12 },
  texts: { flex: 1, gap: 1 },
  down: { transform: [{ rotate: '90deg' }] },
  up: { transform: [{ rotate: '-90deg' }] },
});
