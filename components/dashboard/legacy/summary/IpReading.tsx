import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';

import { BrandColors, Fonts, SharedStyles } from '@/components/theme';

/** Longer than any address of version 4. */
const LONG_ADDRESS = 16;
/** Beyond it, such an address would break in two on a narrow phone. */
const ONE_LINE_FONT_SCALE = 1.2;

export interface IpProps {
  isConnected: boolean;
  ip: string;
  isLoading: boolean;
}

interface IpReadingProps extends IpProps {
  style: StyleProp<ViewStyle>;
  /** Before the words, and after them. */
  start: ReactNode;
  end?: ReactNode;
}

/** The address that the world sees, in a frame of the caller's making. */
export function IpReading({ isConnected, ip, isLoading, style, start, end }: IpReadingProps) {
  const caption = isConnected ? 'VPN IP' : '你的 IP';
  const text = isLoading ? '查詢中...' : ip;
  const isLong = text.length >= LONG_ADDRESS;
  return (
    <View
      accessibilityLabel={`${caption}: ${ip}, ${isConnected ? '已保護' : '已暴露'}`}
      accessibilityRole="summary"
      style={[styles.row, style]}
      testID="dashboard.ipCard"
    >
      {start}
      <View style={styles.words}>
        <Text style={SharedStyles.label}>{caption}</Text>
        <Text
          accessibilityLabel={`ip-value-${ip}`}
          maxFontSizeMultiplier={isLong ? undefined : ONE_LINE_FONT_SCALE}
          style={[styles.ip, isLong && styles.long]}
          testID="dashboard.ipText"
        >
          {text}
        </Text>
      </View>
      {end}
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  words: { flex: 1 },
  ip: { fontFamily: Fonts.mono, fontSize: 19, lineHeight: 26, fontWeight: '700', color: BrandColors.textPrimary },
  long: { fontSize: 13, lineHeight: 18 },
});
