/*
 * Draws one line of the member card: an icon, a label and a value whose colour tells how good it
 * is. The row is a single accessible element, so label and value are read together. The value
 * takes the width that the label leaves, and is cut with an ellipsis when it is too long.
 */
import { StyleSheet, Text, View } from 'react-native';

import { space, steadyDigits, theme } from '@/components/theme';
import { IconImage } from '@/components/ui';

import { type KeloIconKey, keloIcons } from '../assets';

const valueColors = { red: '#ff3b30', green: '#10b966', grey: '#687382' };

interface MetricProps {
  icon: KeloIconKey;
  label: string;
  value: string;
  /** The value is a good one. */
  green?: boolean;
  danger?: boolean;
  fontSize: number;
}

export function Metric({ icon, label, value, green = false, danger = false, fontSize }: MetricProps) {
  const palette = theme();
  // Danger outranks green in colour but does not undo its bold type: a value with both flags is
  // red and bold.
  const color = danger ? valueColors.red : green ? valueColors.green : valueColors.grey;
  const line = { fontSize, lineHeight: fontSize * 1.5 };
  return (
    <View accessible style={styles.row}>
      <IconImage color={palette.textMuted} size={18} source={keloIcons[icon]} />
      <Text numberOfLines={1} style={[line, { color: palette.textSecondary }]}>
        {label}
      </Text>
      <Text
        ellipsizeMode="tail"
        numberOfLines={1}
        style={[line, steadyDigits, styles.value, green && styles.strong, { color }]}
      >
        {value}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: space.xs + 2 },
  value: { flex: 1 },
  strong: { fontWeight: '700' },
});
