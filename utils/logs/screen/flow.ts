/*
 * Holds the state of the logs screen and the actions behind it: listing the days, copying or
 * sharing one, sending a report and clearing everything. Copying, refreshing and reporting each
 * have a flag of their own, so the same action cannot run twice at once, while different ones may
 * overlap. The actions tell their outcome in alerts.
 */
import { brandDisplayName } from '@/utils/brand';
import { errorMessage } from '@/utils/common/check';
import { logApp, logDateOf, logger } from '@/utils/logger';
import { buildDayExport, copyOrShareLogText, describeCopyResult } from '@/utils/logs/export';
import { getLogReportUserMessage, reportLogs } from '@/utils/logs/report';
import { showBrandedAlert, showBrandedConfirm } from '@/utils/notices/prompt';
import { createStore, type ScreenGround } from '@/utils/screen';
import { formatDateDisplay } from './dates';

interface LogsState {
  /** Those that have a log file, newest first; null until they have been read. */
  dates: readonly { date: string; label: string }[] | null;
  /** Empty while there is none. */
  selectedDate: string;
  copying: boolean;
  refreshing: boolean;
  reporting: boolean;
  feedbackVisible: boolean;
}

const tellHint = (message: string) => showBrandedAlert({ title: '提示', message, iconName: 'info-outline' });
const tellDone = (title: string, message: string) => showBrandedAlert({ title, message, iconName: 'check-circle' });
const tellFailed = (title: string, message: string) => showBrandedAlert({ title, message, iconName: 'error-outline' });

/** The logs screen. A copy, report or clearing goes on to its end when the member leaves. */
export function createLogsFlow({ clock }: Pick<ScreenGround, 'clock'>) {
  const store = createStore<LogsState>({
    dates: null,
    selectedDate: '',
    copying: false,
    refreshing: false,
    reporting: false,
    feedbackVisible: false,
  });

  async function loadDates(): Promise<void> {
    try {
      const dates = await logger.getAllLogFiles();
      const now = clock.now();
      // Today's file if there is one, else the first of the list, else an empty string.
      const preferred = dates.find((date) => date === logDateOf(now)) ?? dates[0] ?? '';
      // A date already chosen is kept. The store is read after the wait for the files, so a day
      // picked meanwhile also wins over the preferred one.
      store.set({
        dates: dates.map((date) => ({ date, label: formatDateDisplay(date, now) })),
        selectedDate: store.get().selectedDate || preferred,
      });
    } catch {
      await tellFailed('錯誤', '加載日志文件列表失敗');
    }
  }

  /** The flag stands until the work's closing alert is dismissed, and keeps a second run out. */
  async function whileFlagged(flag: 'copying' | 'refreshing' | 'reporting', work: () => Promise<void>): Promise<void> {
    // Nothing is awaited between this check and the next line, so two quick taps cannot both get
    // through.
    if (store.get()[flag]) return;
    store.set({ [flag]: true });
    // The flag falls after a failure too, and the rejection still reaches the caller.
    await work().finally(() => store.set({ [flag]: false }));
  }

  async function copyDay(date: string): Promise<void> {
    try {
      const day = await buildDayExport(date, clock.now());
      if (!day) return await tellHint('沒有可複製的日志內容');
      const names = { filenameStem: `vpn-log-${date}`, shareTitle: `${brandDisplayName()} 日誌 ${date}` };
      const result = await copyOrShareLogText(day.text, names);
      await tellDone(result.mode === 'clipboard' ? '成功' : '已匯出', describeCopyResult(result, day.lines));
    } catch (error) {
      const detail = errorMessage(error);
      logApp('error', '[logs] copy/share failed', { detail });
      await tellFailed('錯誤', `複製或分享日志失敗:${detail}`);
    }
  }

  async function report(text: string, tags: readonly string[]): Promise<void> {
    try {
      // A full session lifts the ten-minute window. Blank text and an empty tag list are left out
      // altogether.
      const { receiptMessage, id } = await reportLogs('manual', {
        vpnStatus: 'user_manual_report',
        fullSession: true,
        ...(text !== '' && { userFeedbackText: text }),
        ...(tags.length > 0 && { feedbackTags: tags }),
      });
      // Set directly, because showFeedback refuses any change while the reporting flag stands.
      // After a failure this line is not reached, so the dialog stays open for another try.
      store.set({ feedbackVisible: false });
      await tellDone('上報成功', `${receiptMessage}\n保存編號：#${id}`);
    } catch (error) {
      await tellFailed('上報失敗', getLogReportUserMessage(error));
    }
  }

  async function handleClearAllLogs(): Promise<void> {
    const isConfirmed = await showBrandedConfirm({
      title: '確認',
      message: '確定要清空所有日志嗎？此操作無法撤銷。',
      confirmVariant: 'danger',
      iconName: 'warning',
    });
    if (!isConfirmed) return;
    // A falsy result means failure, and then the list on the screen stays as it was.
    if (!(await logger.clearAllLogs())) return tellFailed('錯誤', '清空日志失敗');
    // The selection has to be emptied along with the list, since loadDates would otherwise keep a
    // date whose file is gone.
    store.set({ dates: [], selectedDate: '' });
    await tellDone('成功', '所有日志已清空');
  }

  function showFeedback(feedbackVisible: boolean): void {
    // While a report is being sent, the dialog can be neither opened nor closed by the member.
    if (!store.get().reporting) store.set({ feedbackVisible });
  }

  return {
    store,
    start() {
      void loadDates();
      // The first load may itself change the date from empty to the preferred one and so cause a
      // second load. It ends there, because loadDates keeps a chosen date.
      return store.watch(({ selectedDate }) => selectedDate, () => void loadDates());
    },
    selectDate: (selectedDate: string) => store.set({ selectedDate }),
    handleRefresh: () => whileFlagged('refreshing', loadDates),
    handleCopyLogs() {
      // The date is taken once, so picking another day during the copy does not change what is
      // copied.
      const { selectedDate } = store.get();
      return selectedDate ? whileFlagged('copying', () => copyDay(selectedDate)) : tellHint('請先選擇日期');
    },
    openFeedback: () => showFeedback(true),
    closeFeedback: () => showFeedback(false),
    handleReportSubmit: (text: string, tags: readonly string[]) =>
      whileFlagged('reporting', () => report(text.trim(), tags)),
    handleClearAllLogs,
  };
}
