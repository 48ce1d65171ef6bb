import { type ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';

import { theme } from '@/components/theme';

/** The pale round ground on which an icon opens a row or a card. */
export function IconTile({ children, size = 40 }: { children: ReactNode; size?: number }) {
  return (
    <View
      style={[styles.tile, { width: size, height: size, borderRadius: size / 2, backgroundColor: theme().primaryLightBg }]}
    >
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  tile: { alignItems: 'center', justifyContent: 'center' },
});
