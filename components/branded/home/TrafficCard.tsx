/*
 * Shows the traffic that is left as a card on the home screen, with a way to the records if the
 * caller gives a handler. The amount arrives as finished text, which freeTrafficAmount can prepare
 * from a reading, so the card itself does no arithmetic. Until the first answer is there, a
 * placeholder built from the same styles stands in its place, which keeps the layout from jumping.
 */
import { memo } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { radius, space, steadyDigits, theme, type } from '@/components/theme';
import { Card, IconImage, PressableCard } from '@/components/ui';
import { formatTrafficParts } from '@/utils/plans/redeem';

import { keloAssets } from '../assets';

interface TrafficCardProps {
  /** Keeps the place, and says nothing yet. */
  isAwaited: boolean;
  /** The traffic belongs to a plan's period; otherwise it was given away. */
  ofPeriod: boolean;
  /**
   * Text ready to show, unit included; it is drawn as it stands.
   */
  amount: string;
  exhausted: boolean;
  /** There is no amount, only the word that it could not be read. */
  hasFailed: boolean;
  /** Time until the next part of it ends. */
  countdown: string | null;
  onPress: (() => void) | undefined;
}

/**
 * A reading wins over the failure flag, so an older amount stays visible after a failed refresh. A
 * reading without remainingMb counts as 0.
 */
export function freeTrafficAmount(reading: { remainingMb?: number } | null, failed: boolean): string {
  if (!reading) return failed ? '读取失败' : '—';
  const { value, unit } = formatTrafficParts(reading.remainingMb ?? 0);
  return `${value} ${unit}`;
}

/** As high as the card's two lines, at any size of the text. */
function Unwritten() {
  // Each bar is a Text with a single space, so its height comes from the line height of its type
  // and grows with the user's font scale, which a fixed height would not do.
  const backgroundColor = theme().divider;
  return (
    <Card aria-hidden style={styles.card}>
      <IconImage size={34} source={keloAssets.gift} />
      <View style={styles.texts}>
        <Text style={[type.label, styles.unwritten, { width: 56, backgroundColor }]}> </Text>
        <Text style={[type.heading, styles.unwritten, { width: 88, backgroundColor }]}> </Text>
      </View>
    </Card>
  );
}

export const TrafficCard = memo(function TrafficCard({
  isAwaited,
  ofPeriod,
  amount,
  exhausted,
  hasFailed,
  countdown,
  onPress,
}: TrafficCardProps) {
  const palette = theme();
  if (isAwaited) return <Unwritten />;
  // Exhausted outranks failed: with both set, the amount is drawn in the danger colour.
  const color = exhausted ? palette.danger : hasFailed ? palette.textMuted : palette.primary;
  const content = (
    <>
      <IconImage size={34} source={keloAssets.gift} />
      <View style={styles.texts}>
        <Text style={[type.label, { color: palette.textSecondary }]}>{ofPeriod ? '本期流量' : '免费流量'}</Text>
        <View style={styles.values}>
          <Text style={[type.heading, steadyDigits, { color }]}>{amount}</Text>
          {countdown && (
            <Text style={[type.caption, steadyDigits, { color: palette.textMuted }]}>{`剩余 ${countdown}`}</Text>
          )}
        </View>
      </View>
      {onPress && <Text style={[type.label, { color: palette.primary }]}>{ofPeriod ? '流量记录 ›' : '记录 ›'}</Text>}
    </>
  );
  // Without a handler the card must not look or act like a button, so the records text is left out
  // of the content as well.
  if (!onPress) return <Card style={styles.card}>{content}</Card>;
  return (
    <PressableCard
      accessibilityLabel={ofPeriod ? '查看流量记录' : '查看领取记录'}
      onPress={onPress}
      style={styles.card}
      testID="keloHome.freeTraffic.recordsEntry"
    >
      {content}
    </PressableCard>
  );
});

/**
 * The vertical scale of 0.6 thins the placeholder bars in drawing only; their layout keeps the
 * full line height.
 */
const styles = StyleSheet.create({
  card: { flexDirection: 'row', alignItems: 'center', gap: 12, paddingVertical: 10 },
  texts: { flex: 1 },
  unwritten: { borderRadius: radius.sm, transform: [{ scaleY: 0.6 }] },
  values: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'baseline', columnGap: space.sm },
});
