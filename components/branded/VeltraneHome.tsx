import { StyleSheet, Text, View } from 'react-native';

import { radius, space, theme, type } from '@/components/theme';
import { Screen, ScreenBody } from '@/components/ui';
import { useSteadyHandler } from '@/hooks/useSteadyHandler';
import type { VeltraneHomeProps } from '@/utils/dashboard';

import { Hero } from './home/Hero';
import { useHomeLayout } from './home/layout';
import { RedeemButton } from './home/RedeemButton';
import { ServerCard } from './home/ServerCard';
import { statusBadge } from './home/state';
import { StatusCard } from './home/StatusCard';
import { TopBar } from './home/TopBar';
import { freeTrafficAmount, TrafficCard } from './home/TrafficCard';
import VeltraneTabBar from './VeltraneTabBar';

const stay = () => undefined;

/** The page that members see every day: one button, and what it has brought about. */
export default function VeltraneHome(props: VeltraneHomeProps) {
  const { isConnected, periodQuota, freeTraffic, currentNode } = props;
  const palette = theme();
  const layout = useHomeLayout();
  const openRedeem = useSteadyHandler(() => props.onOpenRedeem?.());
  const openRecords = useSteadyHandler(() => props.onOpenRecords?.());
  const openServers = useSteadyHandler(() => props.onOpenServers());
  const openSettings = useSteadyHandler(() => props.onOpenSettings());
  const badge = statusBadge(props);
  const { compact, largeText, top, gap } = layout;

  return (
    <Screen edges={['top', 'left', 'right']}>
      <TopBar brandName={props.brandName} compact={compact} deviceId={props.deviceId} onOpenSettings={openSettings} />
      <View style={styles.fill}>
        <ScreenBody contentContainerStyle={{ gap, paddingTop: top, paddingBottom: gap }}>
          <Hero {...props} layout={layout} />
          <StatusCard
            badge={badge.label}
            badgeTone={badge.tone}
            compact={compact}
            downlink={isConnected ? props.formatBytes(props.downlinkTotal) : '--'}
            duration={isConnected ? props.formatDuration(props.connectedSeconds) : '--:--:--'}
            ip={ipText(props)}
            isConnected={isConnected}
            largeText={largeText}
            rowHeight={layout.rowHeight}
            uplink={isConnected ? props.formatBytes(props.uplinkTotal) : '--'}
          />
          {props.showFreeTraffic && (
            <TrafficCard
              amount={periodQuota?.amountText ?? freeTrafficAmount(freeTraffic, props.freeTrafficError)}
              countdown={periodQuota ? null : (freeTraffic?.nextExpiresAt ?? null)}
              exhausted={periodQuota?.exhausted === true}
              ofPeriod={periodQuota != null}
              onPress={props.onOpenRecords && openRecords}
            />
          )}
          {props.onOpenRedeem && <RedeemButton onPress={openRedeem} />}
          <ServerCard
            flag={currentNode?.flag}
            isConnected={isConnected}
            largeText={largeText}
            latency={currentNode?.latency ?? props.bestNodeLatency}
            manualPick={props.manualPick === true}
            name={currentNode?.name}
            onPress={openServers}
            sub={currentNode?.sub}
          />
        </ScreenBody>
        {props.isNetworkOffline && (
          // Lies over the page: nothing moves when the network comes and goes.
          <View pointerEvents="none" style={styles.notice}>
            <Text
              accessibilityRole="alert"
              maxFontSizeMultiplier={1.3}
              style={[
                type.label,
                styles.offline,
                { color: palette.dangerDark, backgroundColor: palette.exposedBadgeBg },
              ]}
            >
              网络已断开，请检查连接
            </Text>
          </View>
        )}
      </View>
      <VeltraneTabBar active="home" compact={compact} onHome={stay} onServers={openServers} onSettings={openSettings} />
    </Screen>
  );
}

function ipText({ isConnected, ipLoading, ip }: VeltraneHomeProps): string {
  if (isConnected && ipLoading) return '...';
  return (isConnected && ip) || '--.--.--.--';
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  notice: { position: 'absolute', top: 0, left: 0, right: 0, alignItems: 'center' },
  offline: { paddingHorizontal: space.md, paddingVertical: 3, borderRadius: radius.pill },
});
