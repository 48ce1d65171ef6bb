/*
 * Draws a faint or nearly opaque world map with four pins laid over it. It takes no taps and is
 * hidden from screen readers, so it can lie behind other content.
 */
import { memo } from 'react';
import { Image, StyleSheet, View } from 'react-native';

import { keloAssets } from '../assets';

/**
 * The percentages refer to the surrounding box, not to the picture, so a box of other proportions
 * moves the pins against the map. The left value is also the React key and must stay unique.
 */
const pins = [
  { source: keloAssets.pinGreen, left: '17%', top: '26%' },
  { source: keloAssets.pinRed, left: '75%', top: '20%' },
  { source: keloAssets.pinGreen, left: '24%', top: '47%' },
  { source: keloAssets.pinGreen, left: '84%', top: '56%' },
] as const;

/** Where in the world one may come out. Decoration. */
export const WorldMap = memo(function WorldMap({ faint }: { faint: boolean }) {
  return (
    <View aria-hidden pointerEvents="none" style={styles.place}>
      <Image resizeMode="contain" source={keloAssets.homeMap} style={[styles.map, { opacity: faint ? 0.7 : 0.92 }]} />
      {pins.map(({ source, ...place }) => (
        <Image key={place.left} source={source} style={[styles.pin, place, faint && styles.faintPin]} />
      ))}
    </View>
  );
});

const styles = StyleSheet.create({
  // Wider, it would reach down into the subtitle.
  place: { position: 'absolute', width: '100%', maxWidth: 380, height: '100%' },
  map: { width: '100%', height: '100%' },
  pin: { position: 'absolute', width: 18, height: 23 },
  faintPin: { opacity: 0.45 },
});
