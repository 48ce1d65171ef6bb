/*
 * Lets the member pick a day of logs and copy, report or clear them. The flow from useScreenFlow
 * holds the state and does the work, and the screen hands its values and handlers to the date
 * picker, the buttons and the feedback dialog. Reporting takes two steps: the button opens the
 * dialog, and submitting the dialog starts the report.
 */
import { RefreshControl, StyleSheet, Text, View } from 'react-native';

import { BrandColors, radius, space, type } from '@/components/theme';
import { Card, MainButton, Screen, ScreenBody, TextButton } from '@/components/ui';
import { useGoBack } from '@/hooks/useGoBack';
import { useScreenFlow } from '@/hooks/useScreenFlow';
import { createLogsFlow } from '@/utils/logs/screen';

import { DatePicker } from './DatePicker';
import { ReportFeedbackModal } from './ReportFeedbackModal';

/** Exports, reports and clears the logs. It never draws them: a day may have megabytes. */
export function LogsScreen() {
  // Copying, refreshing and reporting are separate flags, so one action being busy does not
  // disable the buttons of the others. The dates may still be null here, which the picker takes as
  // loading.
  const [{ dates, selectedDate, copying, refreshing, reporting, feedbackVisible }, flow] = useScreenFlow(createLogsFlow);
  const goBack = useGoBack('/(app)/dashboard');

  // The reporting flag does double duty: it disables the report button and tells the dialog that
  // its submission is under way. Whether the dialog is open is a flag of its own. The busy labels
  // end in dots on screen, while the accessibility labels leave them out. Refreshing and clearing
  // are started without waiting, and the spinner follows the refreshing flag, not the promise.
  // With no date selected, the heading of the last card drops its parentheses.
  return (
    <Screen testID="logs.screen">
      <ScreenBody
        contentContainerStyle={styles.body}
        refreshControl={
          <RefreshControl colors={[BrandColors.primary]} onRefresh={() => void flow.handleRefresh()} refreshing={refreshing} />
        }
      >
        <View>
          <TextButton label="‹ 返回首頁" onPress={goBack} style={styles.back} />
          <Text accessibilityRole="header" style={styles.title}>
            日志查看
          </Text>
          <Text style={styles.note}>查看 API 請求、應用日志與崩潰記錄</Text>
        </View>

        <DatePicker dates={dates} onSelect={flow.selectDate} selected={selectedDate} />

        <View style={styles.row}>
          <MainButton
            accessibilityLabel={copying ? '複製中' : '複製日志'}
            disabled={copying}
            label={copying ? '複製中...' : '複製日志'}
            onPress={flow.handleCopyLogs}
            style={styles.half}
          />
          <MainButton
            accessibilityLabel={reporting ? '上報中' : '上報後台'}
            disabled={reporting}
            label={reporting ? '上報中...' : '上報後台'}
            onPress={flow.openFeedback}
            style={styles.half}
          />
        </View>
        <TextButton color={BrandColors.danger} label="清空日志" onPress={() => void flow.handleClearAllLogs()} style={styles.clear} />

        <Card style={styles.content}>
          <Text accessibilityRole="header" style={styles.heading}>
            {selectedDate ? `日志內容 (${selectedDate})` : '日志內容'}
          </Text>
          <Text style={styles.note}>
            為提升效能，日誌內容不再於畫面顯示。請用上方「複製日志」或「上報後台」匯出或上報所選日期的日誌。
          </Text>
        </Card>
      </ScreenBody>

      <ReportFeedbackModal
        onCancel={flow.closeFeedback}
        onSubmit={flow.handleReportSubmit}
        submitting={reporting}
        visible={feedbackVisible}
      />
    </Screen>
  );
}

/**
 * The negative margin moves the back button left by space.sm, so that its text rather than its
 * touch area can line up with the title. The two main buttons share their row equally, whichever
 * label is longer, so a change to the busy wording does not shift them.
 */
const styles = StyleSheet.create({
  body: { gap: space.md, paddingTop: space.xs },
  back: { alignSelf: 'flex-start', marginLeft: -space.sm },
  title: { ...type.title, color: BrandColors.textPrimary },
  note: { ...type.label, fontWeight: '400', color: BrandColors.textSecondary },
  row: { flexDirection: 'row', gap: 12 },
  half: { flex: 1, paddingHorizontal: space.sm },
  clear: { borderRadius: radius.lg, borderWidth: 1, borderColor: BrandColors.danger, backgroundColor: BrandColors.card },
  content: { gap: space.sm },
  heading: { ...type.strong, color: BrandColors.textPrimary },
});
