/*
 * Draws the logo, a title and an optional subtitle as the head of an account screen, in one of
 * three sizes. The logo is hidden from screen readers, and the title is announced as a header.
 */
import { Image, StyleSheet, Text, View } from 'react-native';

import { keloAssets } from '@/components/branded/assets';
import { BrandColors, shadows, space, type } from '@/components/theme';

interface HeroProps {
  title: string;
  subtitle?: string;
  size?: 'large' | 'medium' | 'small';
}

/**
 * Both tables need an entry for each `size`. For 'medium' the logo is 72 wide with a corner radius
 * of 14.4, and the title is 28 high on a line of 36.4.
 */
const LOGO = { large: 88, medium: 72, small: 64 };
const TITLE = { large: 32, medium: 28, small: 24 };

/** The logo over what the screen is about. */
export function Hero({ title, subtitle, size = 'large' }: HeroProps) {
  const side = LOGO[size];
  const fontSize = TITLE[size];
  return (
    <View style={styles.hero}>
      <View style={[styles.logo, { borderRadius: side * 0.2 }]}>
        <Image accessible={false} aria-hidden source={keloAssets.logoAvatar} style={{ width: side, height: side }} />
      </View>
      <Text accessibilityRole="header" style={[styles.title, { fontSize, lineHeight: fontSize * 1.3 }]}>
        {title}
      </Text>
      {subtitle && <Text style={styles.subtitle}>{subtitle}</Text>}
    </View>
  );
}

const styles = StyleSheet.create({
  hero: { alignItems: 'center', paddingBottom: space.xs },
  logo: { ...shadows.raised },
  title: { marginTop: 12, fontWeight: '800', textAlign: 'center', color: BrandColors.textPrimary },
  subtitle: { ...type.body, marginTop: 2, textAlign: 'center', color: BrandColors.textSecondary },
});
