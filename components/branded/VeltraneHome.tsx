/*
 * Lays out the home page and turns the raw props into the texts that its cards show. The line
 * decides most of it: it picks the badge, and two separate tests of it decide whether the
 * session's values and the address may be shown. The page has no state of its own; presses go out
 * through the caller's callbacks, and the sizes come from one shared layout.
 */
import { Screen, ScreenBody } from '@/components/ui';
import { isCarried, isHeldLine, type VeltraneHomeProps } from '@/utils/dashboard';

import { Hero } from './home/Hero';
import { useHomeLayout } from './home/layout';
import { OfflineBanner } from './home/OfflineBanner';
import { RedeemButton } from './home/RedeemButton';
import { ServerCard } from './home/ServerCard';
import { lineLooks } from './home/state';
import { StatusCard } from './home/StatusCard';
import { TopBar } from './home/TopBar';
import { freeTrafficAmount, TrafficCard } from './home/TrafficCard';
import VeltraneTabBar from './VeltraneTabBar';

/**
 * The home tab is already open, so pressing it does nothing.
 */
const stay = () => undefined;

/** The page that members see every day: one button, and what it has brought about. */
export default function VeltraneHome(props: VeltraneHomeProps) {
  const { line, periodQuota, freeTraffic, currentNode, onOpenRedeem, onOpenServers, onOpenSettings } = props;
  const layout = useHomeLayout();
  const { badge } = lineLooks[line];
  // Held is wider than carried, which ipText asks for: a line in "restoring" is held, so its
  // duration and totals stay, but its address does not.
  const isConnected = isHeldLine(line);
  const { compact, largeText, top, gap } = layout;

  // The bottom edge is left out of the list because the tab bar stands there. A period quota goes
  // before the free traffic and has no countdown. The latency falls back to the best node's
  // through ??, so a measured 0 is kept.
  return (
    <Screen edges={['top', 'left', 'right']}>
      <TopBar
        brandName={props.brandName}
        compact={compact}
        deviceId={props.deviceId}
        isNetworkOffline={props.isNetworkOffline}
        memberToken={props.announcementMemberToken}
        minHeight={layout.barHeight}
        onOpenSettings={onOpenSettings}
      />
      <ScreenBody contentContainerStyle={{ gap, paddingTop: top, paddingBottom: gap }}>
        {props.isNetworkOffline && <OfflineBanner />}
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
            hasFailed={props.freeTrafficError}
            isAwaited={props.isPlanAwaited === true}
            ofPeriod={periodQuota != null}
            onPress={props.onOpenRecords}
          />
        )}
        {onOpenRedeem && <RedeemButton onPress={onOpenRedeem} />}
        <ServerCard
          flag={currentNode?.flag}
          isConnected={isConnected}
          largeText={largeText}
          latency={currentNode?.latency ?? props.bestNodeLatency}
          manualPick={props.manualPick === true}
          name={currentNode?.name}
          onPress={onOpenServers}
          sub={currentNode?.sub}
        />
      </ScreenBody>
      <VeltraneTabBar active="home" compact={compact} onHome={stay} onServers={onOpenServers} onSettings={onOpenSettings} />
    </Screen>
  );
}

function ipText({ line, ipLoading, ip }: VeltraneHomeProps): string {
  // The line is asked first, so neither the dots nor an address from the props can show without a
  // tunnel that carries traffic.
  if (!isCarried(line)) return '--.--.--.--';
  // Loading outranks a known address, which may belong to the node used before; dashes stand in
  // when there is none.
  return ipLoading ? '...' : (ip ?? '--.--.--.--');
}
