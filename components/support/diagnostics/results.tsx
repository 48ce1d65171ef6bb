/*
 * Turns single probe results into rows for the diagnosis cards. TCP and GFW results are reduced to
 * a label, a status and one line of detail and share a row layout; a DNS result gets a block of
 * its own, since it compares the answers of several services for one hostname. Wording for HTTP
 * and DoH answers comes from the diagnostic module.
 */
import { StyleSheet, Text, View } from 'react-native';

import { BrandColors, space, steadyDigits, type } from '@/components/theme';
import {
  describeDohAnswer,
  describeHttpAnswer,
  type DnsProbeResult,
  type GfwProbeResult,
  type TcpProbeResult,
} from '@/utils/diagnostics/full-diagnostic';

/**
 * The keys are the statuses a probe may have; ProbeRow takes its status type from them, so a
 * status missing here fails to compile instead of drawing an empty verdict.
 */
const STATUSES = {
  success: { label: '正常', color: '#10b981' },
  failure: { label: '失敗', color: '#ef4444' },
  running: { label: '進行中', color: '#3b82f6' },
  skipped: { label: '跳過', color: '#6b7280' },
  pending: { label: '等待', color: '#9ca3af' },
};

function ProbeRow({ label, status, detail }: { label: string; status: keyof typeof STATUSES; detail: string }) {
  // The verdict is given as a word and a colour, so it can be read without telling the colours
  // apart. The row is one accessible element, and a screen reader speaks label, verdict and detail
  // together.
  const { label: word, color } = STATUSES[status];
  return (
    <View accessible testID="diagnostics.row">
      <View style={styles.row}>
        <View style={[styles.dot, { backgroundColor: color }]} />
        <Text numberOfLines={1} style={styles.label}>
          {label}
        </Text>
        <Text style={[styles.verdict, { color }]}>{word}</Text>
      </View>
      <Text style={[styles.small, styles.detail]}>{detail}</Text>
    </View>
  );
}

/**
 * A success taking 35 ms shows "35ms"; any other status puts the failureKind in front of the time.
 */
export function TcpRow({ result }: { result: TcpProbeResult }) {
  const time = `${result.durationMs}ms`;
  const detail = result.status === 'success' ? time : `${result.failureKind} ${time}`;
  return <ProbeRow detail={detail} label={result.target.label} status={result.status} />;
}

/**
 * An HTTP status is described for a success alone. Otherwise the inferred pattern takes its place,
 * and the time follows in both cases, as in "… · 35ms".
 */
export function GfwRow({ result }: { result: GfwProbeResult }) {
  const finding = result.status === 'success' ? describeHttpAnswer(result.httpStatus) : result.inferredPattern;
  return <ProbeRow detail={`${finding} · ${result.durationMs}ms`} label={result.label} status={result.status} />;
}

/**
 * The order counts: a total failure is reported as such before the answers are compared, so it is
 * never shown as agreement or as a suspected hijack.
 */
function dnsVerdict({ allFailed, inconsistencyDetected }: DnsProbeResult) {
  if (allFailed) return { text: '全部 DNS 服務都失敗', color: STATUSES.failure.color };
  if (inconsistencyDetected) return { text: '不同 DNS 服務結果不一致(疑似劫持)', color: '#f59e0b' };
  return { text: '所有 DNS 服務結果一致', color: STATUSES.success.color };
}

/**
 * The verdict sums up the hostname and the lines below show the answer of each service. The
 * endpoint is the key, so one hostname must not list the same endpoint twice.
 */
export function DnsBlock({ result }: { result: DnsProbeResult }) {
  const { text, color } = dnsVerdict(result);
  return (
    <View style={styles.block} testID="diagnostics.row">
      <Text style={styles.hostname}>{result.hostname}</Text>
      <Text style={[styles.verdict, { color }]}>{text}</Text>
      {result.perDoh.map((answer) => (
        <Text key={answer.dohEndpoint} style={styles.small}>
          {describeDohAnswer(answer, ', ')}
        </Text>
      ))}
    </View>
  );
}

/**
 * The shared type styles are spread first, so the sizes and weights after them win.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  dot: { width: 8, height: 8, borderRadius: 4 },
  label: { ...type.label, flex: 1, fontSize: 14, color: BrandColors.textPrimary },
  verdict: { ...type.label, fontWeight: '700' },
  small: { ...type.caption, ...steadyDigits, fontWeight: '400', color: BrandColors.textMuted },
  detail: { textAlign: 'right' },
  block: { gap: 2 },
  hostname: { ...type.label, fontSize: 14, fontWeight: '700', color: BrandColors.textPrimary },
});
