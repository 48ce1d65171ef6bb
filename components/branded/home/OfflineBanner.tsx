import { StyleSheet, Text, View } from 'react-native';

import { radius, space, theme, type } from '@/components/theme';

/** Lies over the free space above the connect button, which must not move away under a finger. */
export function OfflineBanner() {
  const { dangerDark, dangerOverlay, exposedBadgeBg } = theme();
  return (
    <View pointerEvents="none" style={[styles.banner, { backgroundColor: exposedBadgeBg, borderColor: dangerOverlay }]}>
      <Text accessibilityRole="alert" style={[type.label, styles.text, { color: dangerDark }]}>
        网络已断开，请检查连接
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  banner: {
    position: 'absolute',
    top: 0,
    left: space.md,
    right: space.md,
    zIndex: 1,
    paddingVertical: 1,
    borderWidth: 1,
    borderRadius: radius.md,
  },
  text: { textAlign: 'center' },
});
