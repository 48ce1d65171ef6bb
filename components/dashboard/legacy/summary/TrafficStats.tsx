import { memo } from 'react';
import { Animated, Image, StyleSheet, Text, View } from 'react-native';

import { keloAssets } from '@/components/branded/assets';
import { radius, SharedStyles, space, steadyDigits, theme } from '@/components/theme';
import { Card, Icon, Spinner } from '@/components/ui';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useWarmResumeText } from '@/hooks/useWarmResumeText';
import { protectionOf, statusLabel, type TrafficStatsProps } from '@/utils/dashboard/legacy/view';

import { type IpProps, IpReading } from './IpReading';
import { ProtectionBadge } from './ProtectionBadge';
import { StatusLine } from './StatusLine';

/** Whether the user is protected, under which address, and how much has passed. */
export function TrafficStats(props: TrafficStatsProps) {
  const { isConnected, ip, downlinkTotal, uplinkTotal, formatBytes } = props;
  const { isInitialSyncing = false, isNetworkOffline = false } = props;
  const { softValidationState = 'idle', warmResumePhase = 'idle' } = props;
  const reduceMotion = useReducedMotion();
  const { shownPhase, opacity } = useWarmResumeText(warmResumePhase, reduceMotion);

  const palette = theme();
  const isProtected = isConnected && !props.isRestoring;
  const facts = { ...props, isInitialSyncing, isNetworkOffline, softValidationState };
  const showsProgress = isConnected && (shownPhase === 'confirming' || shownPhase === 'recovering');
  const amount = (bytes: number) => (isConnected ? formatBytes(bytes) : '--');
  const [downlink, uplink] = [amount(downlinkTotal), amount(uplinkTotal)];
  const rule = <View style={[styles.rule, { backgroundColor: palette.divider }]} />;
  return (
    <Card
      accessibilityLabel={isProtected ? `已保護, VPN IP ${ip}, 下載 ${downlink}, 上傳 ${uplink}` : `尚未建立連線, 目前 IP ${ip}`}
      accessibilityRole="summary"
      style={styles.card}
      testID="dashboard.protectionSummary"
    >
      <View style={styles.head}>
        <Animated.View style={[styles.status, { opacity }]}>
          <StatusLine
            {...props}
            label={statusLabel(facts, shownPhase)}
            mark={showsProgress && <ResumeProgressRing reduceMotion={reduceMotion} />}
          />
        </Animated.View>
        <ProtectionBadge protection={protectionOf(facts)} />
      </View>
      <IpBlock ip={ip} isConnected={isProtected} isLoading={props.ipLoading} />
      <View style={[styles.traffic, { borderColor: palette.divider }]}>
        <StatColumn label="下載" value={downlink} />
        {rule}
        <StatColumn label="上傳" value={uplink} />
        {rule}
        <StatColumn label="總流量" value={amount(downlinkTotal + uplinkTotal)} />
      </View>
    </Card>
  );
}

const IpBlock = memo(function IpBlock(props: IpProps) {
  const palette = theme();
  const { isConnected } = props;
  const frame = isConnected
    ? { backgroundColor: palette.primaryLightBg, borderColor: palette.connectedBorder }
    : { backgroundColor: palette.bgEnd, borderColor: palette.cardBorder };
  const start = (
    <>
      <Image aria-hidden source={keloAssets.homeMap} style={styles.map} />
      <View style={[styles.disc, { backgroundColor: isConnected ? palette.connected : palette.overlayLight }]}>
        <Icon
          color={isConnected ? palette.white : palette.textMuted}
          name={isConnected ? 'verified-user' : 'public'}
          size={24}
        />
      </View>
    </>
  );
  return <IpReading {...props} start={start} style={[styles.ipBlock, frame]} />;
});

function StatColumn({ label, value }: { label: string; value: string }) {
  return (
    <View accessible style={styles.column}>
      <Text style={SharedStyles.label}>{label}</Text>
      <Text style={[SharedStyles.value, steadyDigits]}>{value}</Text>
    </View>
  );
}

function ResumeProgressRing({ reduceMotion }: { reduceMotion: boolean }) {
  const { warning } = theme();
  if (reduceMotion) return <View style={[styles.ring, { borderColor: warning }]} testID="dashboard.warmResume.staticRing" />;
  return <Spinner color={warning} testID="dashboard.warmResume.progressRing" />;
}

const styles = StyleSheet.create({
  card: { gap: 12, paddingVertical: 14 },
  head: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  status: { flex: 1 },
  ipBlock: { overflow: 'hidden', padding: 14, borderWidth: 1, borderRadius: radius.md },
  map: { position: 'absolute', right: -40, width: 200, height: 100, opacity: 0.3 },
  disc: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center', borderRadius: radius.pill },
  traffic: { flexDirection: 'row', paddingTop: 10, borderTopWidth: 1 },
  column: { flex: 1, alignItems: 'center' },
  rule: { width: 1, marginVertical: space.xs },
  ring: { width: 14, height: 14, borderWidth: 2, borderRadius: 7 },
});
