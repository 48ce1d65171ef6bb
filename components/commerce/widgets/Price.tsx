import { StyleSheet, Text } from 'react-native';

import { theme, type } from '@/components/theme';
import { formatPrice, hasAmount } from '@/utils/commerce/price';

interface PriceProps {
  amount: string | number;
  /** In small type behind the figures, such as the currency. */
  suffix?: string;
  size?: number;
}

export function Price({ amount, suffix, size = 28 }: PriceProps) {
  const palette = theme();
  const isTold = hasAmount(amount);
  return (
    <Text style={[styles.figures, { fontSize: size, lineHeight: Math.round(size * 1.25), color: palette.primary }]}>
      {isTold && <Text style={{ fontSize: Math.round(size * 0.62) }}>¥</Text>}
      {isTold ? formatPrice(amount) : '—'}
      {isTold && suffix ? <Text style={[styles.suffix, { color: palette.textMuted }]}>{` ${suffix}`}</Text> : null}
    </Text>
  );
}

const styles = StyleSheet.create({
  figures: { fontWeight: '800' },
  // No line height of its own: on a phone it would become that of the whole line.
  suffix: { fontSize: type.label.fontSize, fontWeight: type.label.fontWeight },
});
