/*
 * Draws a full page for a failed connection: a picture, an explanation, the server concerned and
 * the ways to go on. The page keeps no state; what it shows comes from its props, the theme and
 * the window size, and each way on is a callback of the caller. ServerCard gets the same props and
 * reads the three that describe the server.
 */
import { Image, StyleSheet, Text, useWindowDimensions, View } from 'react-native';

import { space, steadyDigits, theme, type } from '@/components/theme';
import { Card, IconImage, MainButton, Screen, ScreenBody, TextButton } from '@/components/ui';
import { useHardwareBack } from '@/hooks/useHardwareBack';
import type { VeltraneConnectionErrorProps } from '@/utils/dashboard';
import { logApp } from '@/utils/logger';

import { keloAssets, keloIcons } from './assets';
import { keloFlagAsset } from './country-groups';
import { FlagBadge } from './FlagBadge';

/** Covers the dashboard when a connection is lost for good, and offers the ways on. */
export default function VeltraneConnectionError(props: VeltraneConnectionErrorProps) {
  // The page does not close itself: it stays until the caller, told through one of these
  // callbacks, stops drawing it.
  const { onReconnect, onSwitchServer, onFeedback, onBack } = props;
  const palette = theme();
  // The hook draws the page again when the window changes, so the picture follows a rotation or a
  // split screen. A height of 779 gives the 224 by 184 picture, 780 the one of 265 by 220.
  const isHigh = useWindowDimensions().height >= 780;
  // There is no back button on the page, so the hardware back press is what leads to onBack. It is
  // logged here, before the caller acts on it; the other callbacks go straight to their buttons.
  useHardwareBack(() => {
    logApp('info', '[VPN607] conn_error_back', {});
    onBack();
  });
  // Both background colours are the same, so the page has one plain colour. The picture is hidden
  // from screen readers, as the header below it says what has happened.
  return (
    <Screen background={[palette.bgStart, palette.bgStart]}>
      <ScreenBody centred contentContainerStyle={styles.content}>
        <Image
          accessible={false}
          aria-hidden
          source={keloAssets.errorStar}
          style={isHigh ? styles.highHero : styles.hero}
        />
        <Text accessibilityRole="header" style={[type.title, { color: palette.textPrimary }]}>
          连接失败
        </Text>
        <Text style={[type.body, styles.description, { color: palette.textSecondary }]}>
          {'当前节点暂时无法建立稳定连接，\n请稍后重试或更换服务器。'}
        </Text>
        <ServerCard {...props} />
        <View style={styles.actions}>
          <MainButton
            icon={<IconImage color={palette.white} size={20} source={keloIcons['ui007-retry']} />}
            label="重新连接"
            onPress={onReconnect}
          />
          <MainButton
            icon={<IconImage size={20} source={keloIcons['ui007-change-server']} />}
            label="更换服务器"
            onPress={onSwitchServer}
            tone="plain"
          />
        </View>
        <TextButton
          color={palette.textMuted}
          icon={<IconImage color={palette.textMuted} size={18} source={keloIcons['ui007-feedback']} />}
          label="反馈问题"
          onPress={onFeedback}
        />
      </ScreenBody>
    </Screen>
  );
}

/**
 * Builds the line under the name from two parts. With serverSub "九龙" and latency 0 it reads "九龙 ｜
 * 0 ms"; with an empty serverSub the separator goes too, and a latency of null gives "-- ms". The
 * test of ?? is for null or undefined, which is what keeps the 0. The flag is looked up from the
 * name and serverSub, as the props read here hold none.
 */
function ServerCard({ serverName, serverSub, latency }: VeltraneConnectionErrorProps) {
  const palette = theme();
  return (
    <Card style={styles.server}>
      <Text style={[type.caption, { color: palette.textMuted }]}>当前服务器</Text>
      <View style={styles.node}>
        <FlagBadge source={keloFlagAsset({ name: serverName, region: serverSub })} />
        <View style={styles.texts}>
          <Text style={[type.strong, { color: palette.textPrimary }]}>{serverName}</Text>
          <Text style={[type.label, steadyDigits, { color: palette.textMuted }]}>
            {serverSub ? `${serverSub} ｜ ` : ''}
            <Text style={{ color: palette.primary }}>{`${latency ?? '--'} ms`}</Text>
          </Text>
        </View>
        <IconImage color={palette.primary} size={22} source={keloIcons['ui007-signal']} />
      </View>
    </Card>
  );
}

/**
 * In the server row, texts takes the width that the flag and the signal icon leave over, so a long
 * name wraps instead of pushing the icon out.
 */
const styles = StyleSheet.create({
  content: { alignItems: 'center', paddingHorizontal: space.lg, paddingVertical: space.md },
  hero: { width: 224, height: 184 },
  highHero: { width: 265, height: 220 },
  description: { marginTop: space.sm, textAlign: 'center' },
  server: { width: '100%', gap: space.sm, marginTop: space.lg },
  node: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  texts: { flex: 1 },
  actions: { width: '100%', gap: 12, marginTop: space.lg, marginBottom: space.sm },
});
