import { Image, type ImageSourcePropType, StyleSheet, Text, View } from 'react-native';

import { theme } from '@/components/theme';

import { keloFlags } from './assets';

interface FlagBadgeProps {
  source: ImageSourcePropType | null;
  /** Shown where there is no picture. */
  glyph?: string;
  /** Height; a flag is half as wide again unless it is round. */
  size?: number;
  round?: boolean;
}

/** These carry their signs at the hoist, which a round cut through the middle would lose. */
const hoistFlags: ImageSourcePropType[] = [keloFlags.us, keloFlags.au, keloFlags.cn, keloFlags.sg];

/** A country's flag beside the text that names it, or a globe. */
export function FlagBadge({ source, glyph = '🌐', size = 26, round = false }: FlagBadgeProps) {
  const flagWidth = size * 1.5;
  const width = round ? size : flagWidth;
  const shift = source && hoistFlags.includes(source) ? 0 : (width - flagWidth) / 2;
  return (
    <View
      aria-hidden
      style={[
        styles.frame,
        { width, height: size, borderRadius: round ? size / 2 : size * 0.2 },
        source ? { backgroundColor: theme().white } : styles.glyph,
      ]}
    >
      {source ? (
        <>
          <Image source={source} style={{ width: flagWidth, height: size, marginLeft: shift }} />
          <View style={[styles.edge, { borderRadius: round ? size / 2 : size * 0.2 }]} />
        </>
      ) : (
        <Text allowFontScaling={false} style={{ fontSize: size * 0.82, lineHeight: size }}>
          {glyph}
        </Text>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  frame: { overflow: 'hidden' },
  glyph: { alignItems: 'center', justifyContent: 'center' },
  // White flags would melt into a white card.
  edge: { ...StyleSheet.absoluteFill, borderWidth: 1, borderColor: 'rgba(12, 32, 54, 0.14)' },
});
