/*
 * Draws the banner at the top of the store: a heading and two short lines beside a picture, on a
 * green gradient. It takes no props and holds no state.
 */
import { LinearGradient } from 'expo-linear-gradient';
import { StyleSheet, Text, View } from 'react-native';

import { keloAssets } from '@/components/branded/assets';
import { radius, shadows, space, theme, type } from '@/components/theme';
import { IconImage } from '@/components/ui';

/**
 * Runs from the top left corner to the bottom right. The second colour is also the card's plain
 * background, beneath the gradient.
 */
const GROUND = ['#06341f', '#07603a'] as const;
const GOLD = '#ffd76a';

export function ShopHero() {
  const palette = theme();
  return (
    <View style={styles.card}>
      <LinearGradient colors={GROUND} end={{ x: 1, y: 1 }} start={{ x: 0, y: 0 }} style={styles.ground} />
      <View style={styles.words}>
        <Text style={styles.eyebrow}>会员套餐</Text>
        <Text accessibilityRole="header" style={[type.title, { color: palette.white }]}>
          选择适合你的套餐
        </Text>
        <Text style={[type.label, { color: palette.primaryLight }]}>按需购买，不自动续费。</Text>
      </View>
      <IconImage size={96} source={keloAssets.storeHero} />
    </View>
  );
}

/**
 * The ground is placed absolutely and comes first in the card, so the words and picture lie over
 * it. It repeats the card's radius because the card does not clip its children.
 */
const styles = StyleSheet.create({
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    paddingVertical: 10,
    paddingLeft: 20,
    paddingRight: 12,
    borderRadius: radius.xl,
    backgroundColor: GROUND[1],
    ...shadows.card,
  },
  ground: { ...StyleSheet.absoluteFill, borderRadius: radius.xl },
  words: { flex: 1, gap: 2, paddingVertical: space.sm },
  eyebrow: { ...type.caption, fontWeight: '700', letterSpacing: 2, color: GOLD },
});
