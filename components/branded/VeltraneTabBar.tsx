/*
 * Draws the bottom bar with its three tabs and colours the one named by the host. It keeps no
 * state: a tap only calls the matching handler, and the mark moves when the host passes another
 * active value.
 */
import { memo } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { column, theme, type } from '@/components/theme';
import { Touchable, useInsets } from '@/components/ui';

import { NavHomeIcon, NavServerIcon, NavSettingsIcon } from './icons';

interface VeltraneTabBarProps {
  /**
   * Must match the key of a tab below; that comparison sets both the colour and the selected state
   * for screen readers.
   */
  active: 'home' | 'servers' | 'settings';
  onHome: () => void;
  onServers: () => void;
  onSettings: () => void;
  compact?: boolean;
}

/** Shows which of the three main pages is open and reports taps; its host switches the page. */
function VeltraneTabBar({ active, onHome, onServers, onSettings, compact = false }: VeltraneTabBarProps) {
  const palette = theme();
  // The bottom inset is added to this: with an inset of 34 the usual bar has 7 above its tabs and
  // 41 below.
  const padding = compact ? 6 : 7;
  const tabs = [
    { key: 'home', Icon: NavHomeIcon, label: '首页', onPress: onHome },
    { key: 'servers', Icon: NavServerIcon, label: '服务器', onPress: onServers },
    { key: 'settings', Icon: NavSettingsIcon, label: '设置', onPress: onSettings },
  ];
  // useInsets is called inside this style, so no early return may be put ahead of it: hooks must
  // run on every render.
  return (
    <View
      style={[
        styles.bar,
        {
          backgroundColor: palette.white,
          borderTopColor: palette.divider,
          paddingTop: padding,
          paddingBottom: padding + useInsets().bottom,
        },
      ]}
    >
      <View accessibilityRole="tablist" style={styles.tabs}>
        {tabs.map(({ key, Icon, label, onPress }) => {
          const color = key === active ? palette.primary : palette.textMuted;
          return (
            <Touchable
              accessibilityLabel={label}
              accessibilityRole="tab"
              accessibilityState={{ selected: key === active }}
              android_ripple={{ color: palette.overlayLight, borderless: true }}
              hitSlop={8}
              key={key}
              onPress={onPress}
              style={styles.tab}
            >
              <Icon color={color} size={24} />
              <Text numberOfLines={1} style={[type.caption, { color }]}>
                {label}
              </Text>
            </Touchable>
          );
        })}
      </View>
    </View>
  );
}

/**
 * Skips a redraw while all props are the same, which works only if the host passes stable
 * handlers. An arrow function made anew on each render would defeat it.
 */
export default memo(VeltraneTabBar);

const styles = StyleSheet.create({
  bar: { borderTopWidth: StyleSheet.hairlineWidth },
  tabs: { ...column, flexDirection: 'row' },
  tab: { flex: 1, alignItems: 'center', gap: 2 },
});
