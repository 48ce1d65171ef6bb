/*
 * Draws the top of the legacy dashboard: a logo that counts taps towards the diagnostics, the
 * brand's name over a line about the tunnel, the device id, and the settings button. What it shows
 * comes from its props and from the brand and theme lookups; the tap handler is the one thing it
 * keeps between renders.
 */
import { memo, useMemo } from 'react';
import { Image, StyleSheet, Text, View } from 'react-native';

import { keloAssets } from '@/components/branded/assets';
import { radius, space, theme, type } from '@/components/theme';
import { Icon, IconButton, TextButton } from '@/components/ui';
import { brandDisplayName } from '@/utils/brand';
import { systemClock } from '@/utils/common/clock';
import { type BrandHeaderProps, countLogoTaps } from '@/utils/dashboard/legacy/view';

/**
 * The memo compares props one by one by identity, so it spares a redraw only if the parent passes
 * the same two callbacks each time.
 */
export const BrandHeader = memo(function BrandHeader(props: BrandHeaderProps & { onOpenSettings: () => void }) {
  const { deviceId, isVpnConnected, onOpenDiagnostics, onOpenSettings } = props;
  // The handler has to outlive a render, since the count runs over several presses. Built anew
  // each time, it could start from nothing whenever isVpnConnected or deviceId changed between two
  // taps. A new onOpenDiagnostics does replace it.
  const tapLogo = useMemo(() => countLogoTaps(systemClock, onOpenDiagnostics), [onOpenDiagnostics]);
  const palette = theme();
  const brand = brandDisplayName();
  return (
    <View style={styles.header} testID="dashboard.brandHeader">
      <IconButton
        accessibilityLabel={`${brand} logo (連點 5 次開啟診斷)`}
        onPress={tapLogo}
        style={[styles.logoTile, { backgroundColor: palette.card, borderColor: palette.cardBorder }]}
        testID="dashboard.logo.pressable"
      >
        <Image
          accessibilityLabel={`${brand} logo`}
          source={keloAssets.logoAvatar}
          style={styles.logo}
          testID="dashboard.logo"
        />
      </IconButton>
      <View style={styles.words}>
        <Text accessibilityRole="header" numberOfLines={1} style={[styles.brand, { color: palette.textPrimary }]}>
          {brand}
        </Text>
        <Text style={[type.caption, { color: isVpnConnected ? palette.connectedDark : palette.textSecondary }]}>
          {isVpnConnected ? '受保護連線已建立' : '選擇節點後建立受保護連線'}
        </Text>
        {/* The line has its place before the id has been read. */}
        <View style={styles.device}>
          {deviceId !== '' && (
            <Text
              accessibilityLabel={`Device ID ${deviceId}`}
              selectable
              style={[styles.deviceId, { color: palette.textMuted }]}
              testID="dashboard.deviceId"
            >
              Device ID：{deviceId}
            </Text>
          )}
        </View>
      </View>
      <TextButton
        color={palette.textSecondary}
        icon={<Icon color={palette.primary} name="settings" size={18} />}
        label="設定"
        labelStyle={type.label}
        onPress={onOpenSettings}
        style={[styles.settings, { backgroundColor: palette.card, borderColor: palette.cardBorder }]}
        testID="dashboard.settings"
      />
    </View>
  );
});

/**
 * The 15 in device and in deviceId belong together: if only the line height grew, the header would
 * jump once the id arrives.
 */
const styles = StyleSheet.create({
  header: { flexDirection: 'row', alignItems: 'center', gap: 12, paddingTop: space.xs },
  logoTile: { borderWidth: 1, borderRadius: radius.lg },
  logo: { width: 32, height: 32 },
  words: { flex: 1 },
  brand: { ...type.title, fontSize: 20, lineHeight: 26 },
  device: { minHeight: 15 },
  deviceId: { fontSize: 11, lineHeight: 15 },
  settings: { minHeight: 44, gap: space.xs, paddingHorizontal: 14, borderWidth: 1, borderRadius: radius.pill },
});
