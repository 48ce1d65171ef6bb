/*
 * Explains in up to four cards how to turn on the system's always-on VPN, with buttons that open
 * the matching settings pages. Nothing here changes or reads back a setting, so the screen cannot
 * tell whether the member followed the steps. Showing it is what gets recorded, and the three ways
 * out all do the same thing.
 */
import { useEffect } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { column, minTouch, radius, space, theme, type } from '@/components/theme';
import { Screen, ScreenBody, TextButton } from '@/components/ui';
import { useGoBack } from '@/hooks/useGoBack';
import {
  isAggressiveOemBrand,
  noteGuideShown,
  openBatteryOptimizationSettings,
  openSystemVpnSettings,
} from '@/utils/always-on-guide';
import { getDeviceBrand } from '@/utils/common/device-brand';

import { GuideCard } from './GuideCard';

/**
 * GuideCard uses the paragraph text as its key, so the texts within one card must differ from each
 * other.
 */
const WHY = [
  'Android 系统允许部分手机品牌（小米、OPPO、Honor 等）激进地关闭后台应用， 可能会把 VPN 一起关掉，造成「明明连着却突然断线」的体验。',
  '开启「始终开启 VPN」是 Android 系统内置的官方机制， 开启后即使 Veltrane 被关闭，系统会自动把 VPN 重新连上。',
];
const FIND_THE_APP = [
  '点下方按钮跳到 Android 系统的 VPN 设置页，找到「Veltrane」这一行， 按右边的齿轮图标 ⚙ 进入详细设置。',
];
const SWITCH_IT_ON = [
  '在 Veltrane 设置页里，找到「始终开启 VPN」(Always-on VPN) 选项， 把开关打开。建议「阻止不使用 VPN 的连接」也一并开启，连接会更稳定。',
];
const EXEMPTIONS = [
  '• 把 Veltrane 加入「电池白名单」/「不受省电限制」',
  '• 把 Veltrane 加入「自动启动」/「自启动」白名单',
  '• 关闭「省电模式 → Veltrane」的限制',
];

/**
 * The colour is taken out of the props because here it means the background. Were it left in rest,
 * it would say the same to TextButton, where color is passed as white for the label.
 */
function FilledButton({ color, ...rest }: { color: string; label: string; onPress: () => void; testID: string }) {
  const style = [styles.filled, { backgroundColor: color }];
  return <TextButton {...rest} color={theme().white} labelStyle={type.button} style={style} />;
}

/** How to have the system keep the tunnel alive. It only explains, and opens the system's own pages. */
export function AlwaysOnVpnGuideScreen() {
  const palette = theme();
  // Shared by back, done and later. It returns to the screen behind, or opens the dashboard if
  // there is none.
  const leave = useGoBack('/(app)/dashboard');
  // Used for wording alone. Whether the third step appears is decided by isAggressiveOemBrand, so
  // a change to the brand rules belongs there and not in this screen.
  const brand = getDeviceBrand();
  // The empty list makes this run on mounting and not on redraws. Opening the guide is enough to
  // be noted, even if the member leaves at once with "later".
  useEffect(noteGuideShown, []);

  // Both settings buttons start their launch without waiting for it, and no busy state blocks
  // them. A page that never answers therefore leaves the button usable for another tap.
  return (
    <Screen>
      <View style={styles.bar}>
        <View style={styles.side}>
          <TextButton accessibilityLabel="返回" label="← 返回" onPress={leave} testID="alwaysOnVpnGuide.back" />
        </View>
        <Text accessibilityRole="header" style={[type.heading, { color: palette.textPrimary }]}>
          永久连接设置
        </Text>
        <View style={styles.side} />
      </View>
      <ScreenBody contentContainerStyle={styles.content} testID="alwaysOnVpnGuide.screen">
        <GuideCard color={palette.textPrimary} heading="为什么需要这个设置？" paragraphs={WHY} />
        <GuideCard color={palette.primary} heading="第 1 步：打开系统 VPN 设置" paragraphs={FIND_THE_APP}>
          <FilledButton
            color={palette.primary}
            label="打开系统 VPN 设置"
            onPress={() => void openSystemVpnSettings()}
            testID="alwaysOnVpnGuide.openVpnSettings"
          />
        </GuideCard>
        <GuideCard color={palette.primary} heading="第 2 步：开启「始终开启 VPN」" paragraphs={SWITCH_IT_ON} />
        {isAggressiveOemBrand() && (
          <GuideCard
            color={palette.warning}
            heading={`第 3 步（${brand} 手机建议加做）`}
            paragraphs={[`你的手机品牌（${brand}）会较积极关闭后台应用，建议再做：`, ...EXEMPTIONS]}
            stressed
          >
            <FilledButton
              color={palette.warning}
              label="打开电池优化设置"
              onPress={() => void openBatteryOptimizationSettings()}
              testID="alwaysOnVpnGuide.openBatterySettings"
            />
          </GuideCard>
        )}
        <FilledButton color={palette.connected} label="我已完成设置" onPress={leave} testID="alwaysOnVpnGuide.done" />
        <TextButton color={palette.textMuted} label="稍后再设置" onPress={leave} testID="alwaysOnVpnGuide.later" />
      </ScreenBody>
    </Screen>
  );
}

/**
 * The two sides of the bar share the spare width equally, the right one being empty, and that
 * keeps the title centred whatever the width of the back button. Without the empty side the title
 * would slide to the right.
 */
const styles = StyleSheet.create({
  bar: { ...column, minHeight: minTouch + 4, flexDirection: 'row', alignItems: 'center', paddingHorizontal: space.sm },
  side: { flex: 1, alignItems: 'flex-start' },
  content: { gap: 12, paddingBottom: space.md },
  filled: { marginTop: space.xs, borderRadius: radius.lg },
});
