/*
 * Shows the connection status as a card with a heading, a badge and four rows for address, upload,
 * download and duration. The values arrive as finished texts, so nothing is measured or formatted
 * here. The card itself draws again with each change, but its head and rows are memoised and
 * compare their own props, which limits the work to the parts that differ.
 */
import { memo } from 'react';
import { type ImageSourcePropType, StyleSheet, Text, View } from 'react-native';

import { space, steadyDigits, theme, type } from '@/components/theme';
import { Badge, Card, IconImage, LiveArea } from '@/components/ui';

import { keloAssets } from '../assets';
import { transit } from './colors';
import { type LineTone } from './state';

interface StatusCardProps {
  badge: string;
  /**
   * Colours the badge and the edge of the card together.
   */
  badgeTone: LineTone;
  ip: string;
  uplink: string;
  downlink: string;
  duration: string;
  isConnected: boolean;
  compact: boolean;
  largeText: boolean;
  /**
   * A minimum, so a row can still grow when its value moves below the label.
   */
  rowHeight: number;
}

export function StatusCard(props: StatusCardProps) {
  const { badge, badgeTone, ip, uplink, downlink, duration, isConnected, compact, largeText, rowHeight } = props;
  const palette = theme();
  // Spread into each row as separate plain props. Handed over as one object it would be new at
  // each render, and the memo of the rows would never hold.
  const row = { minHeight: rowHeight, live: isConnected, wraps: largeText };
  // A lookup by tone: "good" gives the connected edge, "passing" the one for a change under way,
  // "brand" the usual one.
  const edge = { good: palette.connectedBorder, passing: transit.border, brand: palette.cardBorder }[badgeTone];
  return (
    <Card style={[compact ? styles.compactCard : styles.card, { borderColor: edge }]}>
      <CardHead badge={badge} badgeTone={badgeTone} />
      <StatusRow icon={keloAssets.ipGlobe} label="您的 IP 地址：" value={ip} {...row} />
      <StatusRow icon={keloAssets.upload} label="上传" value={uplink} {...row} />
      <StatusRow icon={keloAssets.download} label="下载" value={downlink} {...row} />
      <StatusRow color={palette.connected} glyph="◷" label="已连接时长" value={duration} {...row} />
    </Card>
  );
}

/**
 * Kept apart from the rows so that a ticking duration does not draw the badge and its live area
 * again.
 */
const CardHead = memo(function CardHead({ badge, badgeTone }: Pick<StatusCardProps, 'badge' | 'badgeTone'>) {
  return (
    <View style={styles.head}>
      <Text accessibilityRole="header" style={[type.heading, { color: theme().textPrimary }]}>
        连接状态
      </Text>
      <LiveArea>
        <Badge label={badge} tone={badgeTone} />
      </LiveArea>
    </View>
  );
});

interface StatusRowProps {
  icon?: ImageSourcePropType;
  /**
   * Takes the place of the icon; given both, the row shows the glyph.
   */
  glyph?: string;
  label: string;
  value: string;
  /**
   * Applies while the row is live; otherwise the value is muted whatever is set here. Without it a
   * live value has the primary text colour.
   */
  color?: string;
  minHeight: number;
  /** There is a value, not only a place for it. */
  live: boolean;
  /** A value that finds no room beside its label goes below it. */
  wraps: boolean;
}

/** Redraws only when its own value changes: one of them does every second. */
const StatusRow = memo(function StatusRow({
  icon,
  glyph,
  label,
  value,
  color,
  minHeight,
  live,
  wraps,
}: StatusRowProps) {
  const palette = theme();
  return (
    <View accessible style={[styles.row, { minHeight }, wraps && styles.wrapping]}>
      <View style={styles.label}>
        {glyph ? (
          <Text allowFontScaling={false} aria-hidden style={[styles.glyph, { color: palette.primary }]}>
            {glyph}
          </Text>
        ) : (
          <IconImage size={18} source={icon} />
        )}
        <Text style={[type.label, { color: palette.textSecondary }]}>{label}</Text>
      </View>
      <Text
        ellipsizeMode="middle"
        numberOfLines={1}
        style={[
          type.strong,
          steadyDigits,
          styles.value,
          wraps && styles.whole,
          { color: live ? (color ?? palette.textPrimary) : palette.textMuted },
        ]}
      >
        {value}
      </Text>
    </View>
  );
});

/**
 * The glyph is as wide as the 18 point icons, so the labels of all rows start at the same place.
 */
const styles = StyleSheet.create({
  card: { paddingVertical: space.md },
  compactCard: { paddingVertical: 12 },
  head: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', marginBottom: space.xs },
  row: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  wrapping: { flexWrap: 'wrap', rowGap: 0 },
  label: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  glyph: { width: 18, fontSize: 18, lineHeight: 20, textAlign: 'center' },
  // Not "flex: 1", with which nothing would ever go below the label.
  value: { flexGrow: 1, flexShrink: 1, textAlign: 'right' },
  // A phone squeezes a value that may shrink, instead of taking it below.
  whole: { flexShrink: 0, maxWidth: '100%' },
});
