/*
 * Shows the node with its flag, latency and place on a card that is one large button. Whether the
 * node was picked by hand sets the wording of the chip, the place line and the accessibility
 * label. The data comes in as separate props, mostly plain values, so the memo can skip a render
 * when none of them changed.
 */
import { memo } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { radius, space, steadyDigits, theme, type } from '@/components/theme';
import { Icon, PressableCard } from '@/components/ui';

import { keloFlagAsset } from '../country-groups';
import { FlagBadge } from '../FlagBadge';
import { SmartSelectIcon } from '../icons';

interface ServerCardProps {
  /** Undefined without a node. */
  name: string | undefined;
  /**
   * Text for the place, put behind a fixed phrase; without it the phrase stands alone.
   */
  sub: string | undefined;
  flag: string | undefined;
  /**
   * Null is shown as "-- ms"; a zero is a value and reads "0 ms".
   */
  latency: number | null;
  manualPick: boolean;
  /**
   * Affects the wording for a node picked by hand; an automatic choice reads the same either way.
   */
  isConnected: boolean;
  largeText: boolean;
  onPress: () => void;
}

/** The node in use or up next, and the way to another one. */
export const ServerCard = memo(function ServerCard(props: ServerCardProps) {
  const { name, flag, latency, manualPick, largeText, onPress } = props;
  const palette = theme();
  // Large text gets a second line, so that less of a long name is cut off.
  const lines = largeText ? 2 : 1;
  // Used for the chip and for the accessibility label, which therefore agree.
  const choice = manualPick ? '手动选择' : '智能选择';
  return (
    <PressableCard accessibilityLabel={`选择服务器 · ${choice}`} onPress={onPress} style={styles.card}>
      <View style={styles.picture}>
        <SmartSelectIcon size={35} />
        <View style={[styles.flag, { backgroundColor: palette.card }]}>
          <FlagBadge glyph={flag} round size={20} source={keloFlagAsset({ name, flag })} />
        </View>
      </View>
      <View style={styles.texts}>
        <View style={[styles.chip, { backgroundColor: palette.protectedBadgeBg }]}>
          <Text style={[styles.chipText, { color: palette.primary }]}>{choice}</Text>
        </View>
        <Text numberOfLines={lines} style={[type.strong, { color: palette.textPrimary }]}>
          {name ?? '智能选择'}
        </Text>
        <Text numberOfLines={lines} style={[type.caption, { color: palette.textMuted }]}>
          {placeOf(props)}
        </Text>
      </View>
      <Text style={[type.label, steadyDigits, { color: palette.textSecondary }]}>{`${latency ?? '--'} ms`}</Text>
      <View aria-hidden style={styles.bars}>
        {[6, 10, 14].map((height) => (
          <View key={height} style={[styles.bar, { height, backgroundColor: palette.selectedBorder }]} />
        ))}
      </View>
      <Icon color={palette.iconDisabled} name="chevron-right" size={22} />
    </PressableCard>
  );
});

/**
 * With a sub of "Tokyo", an automatic choice gives "最佳位置 · Tokyo". The same node picked by hand
 * gives "当前连接 · Tokyo" when connected and "已选择 · Tokyo" when not.
 */
function placeOf({ sub, manualPick, isConnected }: ServerCardProps): string {
  if (!manualPick) return sub ? `最佳位置 · ${sub}` : '自动选择最佳节点';
  const use = isConnected ? '当前连接' : '已选择';
  return sub ? `${use} · ${sub}` : use;
}

/**
 * The flag lies over the lower right corner of the picture; its padding in the card's colour forms
 * a rim around it.
 */
const styles = StyleSheet.create({
  card: { flexDirection: 'row', alignItems: 'center', gap: space.sm, paddingVertical: 10, paddingRight: space.sm },
  picture: { width: 44, height: 42 },
  flag: { position: 'absolute', right: 0, bottom: 0, padding: 2, borderRadius: radius.pill },
  texts: { flex: 1, gap: 1 },
  chip: { alignSelf: 'flex-start', paddingHorizontal: 7, paddingVertical: 1, borderRadius: radius.pill },
  chipText: { fontSize: 11, lineHeight: 15, fontWeight: '700' },
  bars: { flexDirection: 'row', alignItems: 'flex-end', gap: 2 },
  bar: { width: 3, borderRadius: 1.5 },
});
