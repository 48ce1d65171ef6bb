import { type ReactNode, useEffect, useState } from 'react';
import { Animated, StyleSheet, Text, View } from 'react-native';

import { BrandColors, space, steadyDigits, type } from '@/components/theme';
import { Spinner } from '@/components/ui';
import { warmResumeText } from '@/hooks/useWarmResumeText';
import { systemClock } from '@/utils/common/clock';
import { every } from '@/utils/common/timers';
import { type DashboardVisibleLabel, getConnectingPhaseText, type StatusProps } from '@/utils/dashboard/legacy/view';

const TEXT_TICK_MS = 500;
const PULSE_MS = 600;

const { connectedDark, danger, textMuted, warning } = BrandColors;

/** Every other line is amber. */
const COLORS: Partial<Record<DashboardVisibleLabel, string>> = {
  Connected: connectedDark,
  ReconnectFailed: danger,
  NetworkOffline: textMuted,
  Disconnected: textMuted,
};

interface StatusLineProps extends StatusProps {
  label: DashboardVisibleLabel;
  /** Stands before the words. */
  mark?: ReactNode;
}

/** The state of the connection in words. */
export function StatusLine(props: StatusLineProps) {
  const { label, mark, retryCount, connectedSeconds, formatDuration, connectStartTime } = props;
  if (label === 'Connecting') return <ConnectingLine key={connectStartTime} startTime={connectStartTime} />;
  const duration = formatDuration(connectedSeconds);
  const text = {
    WarmResumeRecovering: warmResumeText('recovering'),
    WarmResumeConfirming: warmResumeText('confirming'),
    NetworkOffline: '網路暫停 — 等網路恢復自動接回',
    InitialSyncing: '正在檢查連線...',
    Detecting: '檢查連線中...',
    Reconnecting: `重新連線中 (${retryCount}/5)...`,
    ReconnectFailed: '連線中斷，請手動重連',
    Disconnecting: '斷線中...',
    ConnectedVerifying: `已保護（驗證中） · ${duration}`,
    Connected: `已保護 · ${duration}`,
    Disconnected: '尚未建立連線',
  }[label];
  const isWaiting = label === 'InitialSyncing' || label === 'Reconnecting';
  return <Line label={label} mark={isWaiting ? <Spinner color={warning} /> : mark} text={text} />;
}

/** Its words move on as the connect takes longer. */
function ConnectingLine({ startTime }: { startTime: number | null }) {
  const [text, setText] = useState(() => getConnectingPhaseText(startTime ? Date.now() - startTime : 0));
  const [opacity] = useState(() => new Animated.Value(0));
  useEffect(() => {
    if (!startTime) return;
    const fadeTo = (toValue: number) => Animated.timing(opacity, { toValue, duration: PULSE_MS, useNativeDriver: true });
    const pulse = Animated.loop(Animated.sequence([fadeTo(1), fadeTo(0.3)]), { resetBeforeIteration: false });
    pulse.start();
    const stopTicking = every(TEXT_TICK_MS, () => setText(getConnectingPhaseText(Date.now() - startTime)), systemClock);
    return () => {
      stopTicking();
      pulse.stop();
    };
  }, [startTime, opacity]);
  return <Line label="Connecting" mark={<Animated.View style={[styles.dot, { opacity }]} />} text={text} />;
}

function Line({ label, mark, text }: Pick<StatusLineProps, 'label' | 'mark'> & { text: string }) {
  return (
    <View style={styles.line}>
      {mark}
      <Text accessibilityLabel={label} style={[styles.text, { color: COLORS[label] ?? warning }]} testID="dashboard.status">
        {text}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  line: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  text: { ...type.strong, ...steadyDigits, flexShrink: 1, fontWeight: '700' },
  dot: { width: 8, height: 8, borderRadius: 4, backgroundColor: warning },
});
