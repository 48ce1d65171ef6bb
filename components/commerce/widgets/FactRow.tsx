import { StyleSheet, Text, View } from 'react-native';

import { space, steadyDigits, theme, type } from '@/components/theme';

/** A name at the left and its value at the right, read out as one. */
export function FactRow({ label, value }: { label: string; value: string }) {
  const palette = theme();
  return (
    <View accessible style={styles.row}>
      <Text style={[styles.label, { color: palette.textMuted }]}>{label}</Text>
      <Text style={[styles.value, { color: palette.textPrimary }]}>{value}</Text>
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', gap: space.md },
  label: { ...type.label, fontSize: 14, lineHeight: 20 },
  value: { ...type.strong, ...steadyDigits, fontSize: 14, lineHeight: 20, flex: 1, textAlign: 'right' },
});
