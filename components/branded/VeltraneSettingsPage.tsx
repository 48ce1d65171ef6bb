/*
 * Lays out the settings page: the member's card, a connection mode row, a grid of tiles, the app
 * version and the tab bar. Almost every action belongs to the host and arrives as a prop; the page
 * itself only adds the purchase log, the way to the official site and short notices. A missing
 * optional handler takes its entry away or turns it into a coming-soon notice. The connection mode
 * row needs both its label and its handler.
 */
import { StyleSheet, Text, View } from 'react-native';

import { theme, type } from '@/components/theme';
import { Header, Screen, ScreenBody } from '@/components/ui';
import { useHardwareBack } from '@/hooks/useHardwareBack';
import { useToastOverlay } from '@/hooks/useToastOverlay';
import { appVersion } from '@/utils/brand';
import type { VeltraneSettingsPageProps } from '@/utils/dashboard';
import { logApp } from '@/utils/logger';

import { MemberCard } from './settings/MemberCard';
import { ModeRow } from './settings/ModeRow';
import { PageToast, pageToastTimes } from './settings/PageToast';
import { TileGrid } from './settings/TileGrid';
import { useOfficialSite } from './settings/useOfficialSite';
import VeltraneTabBar from './VeltraneTabBar';

/**
 * The settings tab is the open one here, so its tap has nothing to do.
 */
const stay = () => undefined;

/** Logs the way to a purchase before it is taken. */
function logged(trigger: 'orders' | 'store', open: (() => void) | undefined) {
  // Passes the absence on instead of wrapping it, so the caller can still tell: the store tile
  // falls back to the notice by ??, and the member card receives undefined for the orders.
  if (!open) return undefined;
  return () => {
    logApp('info', '[PURCHASE] settings.entry', { trigger });
    open();
  };
}

export default function VeltraneSettingsPage(props: VeltraneSettingsPageProps) {
  useHardwareBack(props.onClose);
  const { message, opacity, showToast } = useToastOverlay(pageToastTimes);
  // All notices of this page share one overlay.
  const say = (text: string) => showToast(text, 'info');
  // Receives the same say, so that trouble with the site is reported where the other notices
  // appear.
  const openOfficialSite = useOfficialSite(say);
  // Takes the place of a missing handler for the store and the network test, so those two tiles
  // stay in the grid and answer a tap.
  const comingSoon = () => say('功能即将上线');
  return (
    <Screen edges={['top', 'left', 'right']}>
      <Header onBack={props.onClose} title="设置" />
      <View style={styles.fill}>
        <ScreenBody contentContainerStyle={styles.content}>
          <MemberCard
            member={props.member}
            onOpenAccount={props.onOpenDeviceManagement}
            onOpenOrders={logged('orders', props.onOpenOrders)}
          />
          {props.connectionModeLabel && props.onOpenConnectionMode && (
            <ModeRow label={props.connectionModeLabel} onPress={props.onOpenConnectionMode} />
          )}
          <TileGrid
            tiles={[
              { icon: 'ui008-store', label: '商店', onPress: logged('store', props.onOpenStore) ?? comingSoon },
              { icon: 'ui008-permanent-link', label: '连接设置', onPress: props.onAlwaysOn },
              { icon: 'ui008-log-faithful', label: '日志', onPress: props.onLogs },
              { icon: 'ui008-regenerate', label: '重新生成', onPress: props.onRegenConfig },
              { icon: 'ui008-network-check', label: '网络检测', onPress: props.onOpenNetworkTest ?? comingSoon },
              { icon: 'ui008-contact', label: '联系我们', onPress: () => void openOfficialSite() },
            ]}
          />
          <Text style={[type.caption, styles.version, { color: theme().textMuted }]}>{`版本 ${appVersion()}`}</Text>
        </ScreenBody>
        {message && <PageToast opacity={opacity} text={message.text} />}
      </View>
      <VeltraneTabBar active="settings" onHome={props.onHome} onServers={props.onServers} onSettings={stay} />
    </Screen>
  );
}

/**
 * The fill area takes the room between header and tab bar. The toast is drawn inside it after the
 * scrolling body, so it does not scroll away with the content.
 */
const styles = StyleSheet.create({
  fill: { flex: 1 },
  content: { gap: 12 },
  version: { marginTop: 4, textAlign: 'center' },
});
