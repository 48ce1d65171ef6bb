/*
 * Lays out pressable tiles, each an icon over a label, in rows that wrap.
 */
import { StyleSheet, Text, View } from 'react-native';

import { theme, type } from '@/components/theme';
import { IconImage, IconTile, PressableCard } from '@/components/ui';

import { type KeloIconKey, keloIcons } from '../assets';

/**
 * The label is also the React key and the spoken name, so it has to be unique within a grid.
 */
interface Tile {
  icon: KeloIconKey;
  label: string;
  onPress: () => void;
}

export function TileGrid({ tiles }: { tiles: readonly Tile[] }) {
  return (
    <View style={styles.grid}>
      {tiles.map(({ icon, label, onPress }) => (
        <PressableCard accessibilityLabel={label} key={label} onPress={onPress} style={styles.tile}>
          <IconTile size={46}>
            <IconImage size={24} source={keloIcons[icon]} />
          </IconTile>
          <Text numberOfLines={2} style={[type.label, styles.label, { color: theme().textPrimary }]}>
            {label}
          </Text>
        </PressableCard>
      ))}
    </View>
  );
}

/**
 * Three bases of 30% and two gaps of 10 fit a row once the grid is 200 wide; a fourth never does.
 * Growth shares out the rest, so the tiles of a shorter last row come out wider.
 */
const styles = StyleSheet.create({
  grid: { flexDirection: 'row', flexWrap: 'wrap', gap: 10 },
  tile: { flexGrow: 1, flexBasis: '30%', alignItems: 'center', gap: 10, paddingHorizontal: 6 },
  label: { textAlign: 'center', fontWeight: '600' },
});
