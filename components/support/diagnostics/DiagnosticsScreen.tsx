/*
 * Runs a network diagnosis on demand and shows its progress and results, with buttons to upload,
 * copy or share the report. The flow from useScreenFlow owns the state and does the work; this
 * component turns that state into text and passes taps back. The run button drives phase and
 * progress, and a report brings both the result rows and the three report buttons.
 */
import { StyleSheet, Text, View } from 'react-native';

import { actionGradient, BrandColors, column, radius, space, steadyDigits, type } from '@/components/theme';
import { MainButton, Screen, ScreenBody, TextButton } from '@/components/ui';
import { useGoBack } from '@/hooks/useGoBack';
import { useScreenFlow } from '@/hooks/useScreenFlow';
import { createDiagnosticsFlow, type DiagnosticsState, isRunning } from '@/utils/diagnostics/full-diagnostic';

import { DiagnosticSection } from './DiagnosticSection';
import { DnsBlock, GfwRow, TcpRow } from './results';

/**
 * Indexed directly by the phase, so a new phase needs its name here before the status line can
 * show it.
 */
const PHASE_NAMES = {
  idle: '尚未執行',
  tcp: 'TCP 連線測試',
  dns: 'DNS 解析測試',
  gfw: 'GFW 偵測',
  done: '完成',
  error: '執行失敗',
};

/**
 * Keyed by the state of the upload. The failure text doubles as the offer to try again, since the
 * button remains enabled then.
 */
const UPLOAD_LABELS = { idle: '上傳到後台', uploading: '上傳中...', success: '已上傳', failure: '重試上傳' };

const NOTHING_TO_COUNT: DiagnosticsState['progress'] = { completed: 0, total: 0 };

const UNSUPPORTED = [
  { title: '4. Traceroute(尚未支援)', subtitle: '需要 native 介面,將在後續版本提供' },
  { title: '5. MTU 探測(尚未支援)', subtitle: '需要 raw socket 支援,將在後續版本提供' },
];

/**
 * The counter is added during a run only: phase tcp with 2 of 5 done reads "TCP 連線測試 (2/5)", while
 * done reads just "完成".
 */
function statusLine({ phase, progress }: DiagnosticsState): string {
  return isRunning(phase) ? `${PHASE_NAMES[phase]} (${progress.completed}/${progress.total})` : PHASE_NAMES[phase];
}

/**
 * Each of the three probe cards takes its own list from the report. Without a report the optional
 * chaining yields undefined, and the cards show title and subtitle alone. TCP rows are keyed by
 * target label and GFW rows by url, so these must be unique within their list; DNS blocks go by
 * position, which suits a list that is not reordered.
 */
function Sections({ phase, progress, report }: DiagnosticsState) {
  // The probe cards get the same phase and counter, and the one whose phaseMatches fits the
  // current phase shows them.
  const run = { phase, progress };
  return (
    <>
      <DiagnosticSection {...run} phaseMatches="tcp" subtitle="對每個 fallback 層連線端點做 TCP/TLS 探測" title="1. TCP 連線測試">
        {report?.tcpProbes.map((result) => <TcpRow key={result.target.label} result={result} />)}
      </DiagnosticSection>
      <DiagnosticSection {...run} phaseMatches="dns" subtitle="多 DNS over HTTPS 服務比對解析結果" title="2. DNS 解析測試">
        {report?.dnsProbes.map((result, at) => <DnsBlock key={at} result={result} />)}
      </DiagnosticSection>
      <DiagnosticSection {...run} phaseMatches="gfw" subtitle="針對已知會被封鎖的網站偵測 GFW 行為模式" title="3. GFW 偵測">
        {report?.gfwProbes.map((result) => <GfwRow key={result.url} result={result} />)}
      </DiagnosticSection>
      {UNSUPPORTED.map((texts) => (
        <DiagnosticSection key={texts.title} {...texts} phase="idle" phaseMatches="idle" progress={NOTHING_TO_COUNT}>
          <Text style={styles.note}>本版本未實作,後續會支援。</Text>
        </DiagnosticSection>
      ))}
    </>
  );
}

/** Status and buttons stay in sight while the results, which fill several screens, scroll between them. */
export function DiagnosticsScreen() {
  // Redraws come from the state, actions go through flow. Keep work such as probing or uploading
  // in the flow, so that this component stays a plain picture of the state.
  const [state, flow] = useScreenFlow(createDiagnosticsFlow);
  const goBack = useGoBack('/(app)/dashboard');
  // These are independent of each other: the error box follows errorText, the report buttons
  // follow report, and the run button follows phase. An error therefore does not hide a report
  // that is still in the state.
  const { phase, report, errorText, upload } = state;

  // The error uses a ternary with null because an empty string left by && would land outside a
  // Text, which React Native does not accept. The run button offers to run again after done alone;
  // after a failed run it reads as at the start. During an upload just the upload button is
  // disabled, so copying and sharing go on working.
  return (
    <Screen testID="diagnostics.screen">
      <View style={styles.header}>
        <View style={styles.heading}>
          <Text accessibilityRole="header" style={styles.title}>
            網路診斷
          </Text>
          <Text accessibilityLiveRegion="polite" style={[styles.note, steadyDigits]}>
            {statusLine(state)}
          </Text>
        </View>
        <TextButton label="關閉" onPress={goBack} />
      </View>

      {/* Nothing in it takes the focus, so a keyboard needs the list itself to scroll. */}
      <ScreenBody contentContainerStyle={styles.body} style={styles.list} tabIndex={0}>
        <Text style={[styles.box, styles.info]}>
          這個頁面用來收集網路連線狀況。執行後請把報告「上傳」或「複製」給客服, 幫助工程師快速找出連線問題。
        </Text>
        <Sections {...state} />
      </ScreenBody>

      <View style={styles.buttons}>
        {errorText ? (
          <Text accessibilityRole="alert" style={[styles.box, styles.error]}>{`診斷失敗: ${errorText}`}</Text>
        ) : null}
        <MainButton
          busy={isRunning(phase)}
          label={phase === 'done' ? '重新執行' : '開始診斷'}
          onPress={flow.handleRunDiagnostic}
          style={isRunning(phase) && styles.running}
        />
        {report && (
          <View style={styles.actions}>
            <MainButton
              disabled={upload === 'uploading'}
              label={UPLOAD_LABELS[upload]}
              onPress={flow.handleUploadReport}
              style={[styles.action, styles.upload]}
              tone="plain"
            />
            <MainButton label="複製" onPress={flow.handleCopyReport} style={styles.action} tone="plain" />
            <MainButton label="分享" onPress={flow.handleShareReport} style={styles.action} tone="plain" />
          </View>
        )}
      </View>
    </Screen>
  );
}

/**
 * Of the four shares in the report row, upload takes two and copy and share one each, because its
 * label is the longest. Overrides such as paddingLeft and the colours come after the shared values
 * they refine; swapping the order would undo them.
 */
const styles = StyleSheet.create({
  header: { ...column, flexDirection: 'row', alignItems: 'center', padding: space.sm, paddingLeft: space.md },
  heading: { flex: 1 },
  title: { ...type.title, color: BrandColors.textPrimary },
  note: { ...type.label, color: BrandColors.textSecondary },
  // Without a line, what has scrolled away looks cut off.
  list: { borderTopWidth: 1, borderBottomWidth: 1, borderColor: BrandColors.cardBorder },
  body: { gap: 12, paddingTop: 12 },
  box: { ...type.label, paddingHorizontal: 12, paddingVertical: 10, borderRadius: radius.md },
  info: { color: BrandColors.primaryDark, backgroundColor: BrandColors.primaryLight },
  error: { color: BrandColors.dangerDark, backgroundColor: BrandColors.exposedBadgeBg },
  buttons: { ...column, gap: space.sm, paddingHorizontal: space.md, paddingVertical: 12 },
  running: { opacity: 0.5, backgroundColor: actionGradient[0] },
  actions: { flexDirection: 'row', gap: space.sm },
  action: { flex: 1, minHeight: 48, paddingHorizontal: space.xs },
  upload: { flex: 2 },
});
