import { StyleSheet, Text } from 'react-native';

import { radius, space, theme, type } from '@/components/theme';

export function OfflineBanner() {
  const { dangerDark, exposedBadgeBg } = theme();
  return (
    <Text
      accessibilityRole="alert"
      style={[type.label, styles.banner, { color: dangerDark, backgroundColor: exposedBadgeBg }]}
    >
      网络已断开，请检查连接
    </Text>
  );
}

const styles = StyleSheet.create({
  banner: { paddingHorizontal: space.md, paddingVertical: 6, borderRadius: radius.md, textAlign: 'center' },
});
