/*
 * Draws a full-screen start picture: a gradient with two soft glows, a pill at the top, scattered
 * stars, the logo and the brand name. Nothing here loads or navigates; whoever renders it decides
 * how long it stays. The window size picks one of two scales for logo and name, and the colours
 * are read from the theme at each render.
 */
import { LinearGradient } from 'expo-linear-gradient';
import { Image, StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { Circle, Defs, RadialGradient, Stop, Svg } from 'react-native-svg';

import { keloAssets } from '@/components/branded/assets';
import { radius, space, theme } from '@/components/theme';
import { brandDisplayName } from '@/utils/brand';

/**
 * The left value doubles as the React key, so a further star needs one of its own. Places are
 * percentages of the screen and hold at any window size.
 */
const sparkles = [
  { top: '24%', left: '17%', fontSize: 20, opacity: 0.28 },
  { top: '31%', left: '80%', fontSize: 14, opacity: 0.22 },
  { top: '72%', left: '74%', fontSize: 24, opacity: 0.2 },
] as const;

/** What a cold start shows until it is known whether somebody is signed in. */
export default function VeltraneSplash({ brandName = brandDisplayName() }: { brandName?: string }) {
  // The hook follows the window, so a rotation or resize can switch the scale while the splash is
  // showing.
  const { width, height } = useWindowDimensions();
  // Either a narrow or a short window is enough: 400 by 760 is compact, 400 by 761 is not.
  const compact = width < 360 || height <= 760;
  const palette = theme();
  // The image height is 17/19 of this width: 190 gives 170, and 152 gives 136.
  const logoWidth = compact ? 152 : 190;

  return (
    <LinearGradient colors={[palette.bgConnectedStart, palette.bgStart, palette.bgEnd]} style={styles.screen}>
      <Svg height="100%" style={StyleSheet.absoluteFill} width="100%">
        <Defs>
          <RadialGradient id="glow">
            <Stop offset="0" stopColor={palette.selectedBorder} stopOpacity={0.34} />
            <Stop offset="1" stopColor={palette.selectedBorder} stopOpacity={0} />
          </RadialGradient>
        </Defs>
        <Circle cx="4%" cy="6%" fill="url(#glow)" r={210} />
        <Circle cx="96%" cy="94%" fill="url(#glow)" r={250} />
      </Svg>
      <View style={[styles.pill, { backgroundColor: palette.textPrimary }]} />
      {sparkles.map((place) => (
        <Text allowFontScaling={false} aria-hidden key={place.left} style={[styles.sparkle, place, { color: palette.primary }]}>
          ✦
        </Text>
      ))}
      <Image
        accessible={false}
        resizeMode="contain"
        source={keloAssets.splashLogoTrim}
        style={{ width: logoWidth, height: (logoWidth * 17) / 19 }}
      />
      <Text
        adjustsFontSizeToFit
        ellipsizeMode="tail"
        minimumFontScale={0.6}
        numberOfLines={2}
        style={[styles.name, { color: palette.textPrimary, fontSize: compact ? 34 : 42 }]}
      >
        {brandName}
      </Text>
    </LinearGradient>
  );
}

/**
 * Pill and stars are absolute and take no room, which leaves logo and name centred by themselves.
 * A long name may wrap to two lines and shrink to 0.6 of its size, 42 down to 25.2, before it is
 * cut with an ellipsis.
 */
const styles = StyleSheet.create({
  screen: { flex: 1, alignItems: 'center', justifyContent: 'center', overflow: 'hidden', paddingHorizontal: space.lg },
  pill: { position: 'absolute', top: 10, width: 56, height: 6, opacity: 0.8, borderRadius: radius.pill },
  sparkle: { position: 'absolute' },
  name: { marginTop: space.md, maxWidth: '100%', fontWeight: '900', letterSpacing: -0.5, textAlign: 'center' },
});
