/*
 * Draws the pressable card with which the member lets the app pick the node. The caller owns the
 * choice: `selected` and `connectedName` come in as props, and a press only calls `onPress`. One
 * subtitle is built from the name and serves both the visible second line and the spoken label, so
 * the two stay in step.
 */
import { memo } from 'react';
import { Image, StyleSheet, Text, View } from 'react-native';

import { space, theme, type } from '@/components/theme';
import { IconImage, PressableCard } from '@/components/ui';

import { keloAssets, keloIcons } from '../assets';

interface SmartCardProps {
  selected: boolean;
  /** Node that the choice has led to. */
  connectedName: string | undefined;
  onPress: () => void;
}

/** Leaves the choice of the node to the app. */
export const SmartCard = memo(function SmartCard({ selected, connectedName, onPress }: SmartCardProps) {
  const palette = theme();
  // An undefined name gives 智能选择, the name 东京 gives 当前连接：东京. The label puts the title before it
  // and 已选择 after it when selected.
  const subtitle = connectedName === undefined ? '智能选择' : `当前连接：${connectedName}`;
  return (
    <PressableCard
      accessibilityLabel={`最佳位置 ${subtitle}${selected ? ' 已选择' : ''}`}
      accessibilityState={{ selected }}
      onPress={onPress}
      selected={selected}
      style={styles.card}
    >
      <Image accessible={false} aria-hidden source={keloAssets.bestLocationTrim} style={styles.globe} />
      <View style={styles.texts}>
        <Text style={[type.heading, { color: palette.textPrimary }]}>最佳位置</Text>
        <Text numberOfLines={2} style={[type.label, { color: connectedName ? palette.primary : palette.textMuted }]}>
          {subtitle}
        </Text>
      </View>
      <Image accessible={false} aria-hidden source={keloAssets.logoTrim} style={styles.logo} />
      {selected && <IconImage size={24} source={keloIcons['ui003-selected-check']} />}
    </PressableCard>
  );
});

const styles = StyleSheet.create({
  card: { flexDirection: 'row', alignItems: 'center', gap: 14, marginBottom: space.md },
  globe: { width: 52, height: 52 },
  texts: { flex: 1 },
  logo: { width: 38, height: 34 },
});
