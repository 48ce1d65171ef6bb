/*
 * Holds the state behind the diagnostics screen and the actions that change it. A run fills in the
 * report, and copying, sharing and uploading work on that report and do nothing without one. The
 * phase guards against a second run and the upload state against a second upload.
 */
import { copyText } from '@/platform/clipboard';
import { shareText } from '@/platform/share';
import { brandDisplayName } from '@/utils/brand';
import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { showBrandedAlert } from '@/utils/notices/prompt';
import { createStore } from '@/utils/screen';
import { formatReportAsText } from './report-text';
import { runFullDiagnostic } from './run';
import { getDefaultProbeTargets } from './targets';
import type { Battery, FullDiagnosticReport } from './types';
import { uploadReport } from './upload';

export type DiagnosticPhase = 'idle' | Battery | 'done' | 'error';
type UploadState = 'idle' | 'uploading' | 'success' | 'failure';

export interface DiagnosticsState {
  phase: DiagnosticPhase;
  /** Of the battery that runs, or that ran last. */
  progress: { completed: number; total: number };
  report: FullDiagnosticReport | null;
  errorText: string | null;
  upload: UploadState;
}

/**
 * While running, the phase is the name of the current battery, so these three names are what tells
 * a run from the resting phases.
 */
export const isRunning = (phase: DiagnosticPhase): phase is Battery => ['tcp', 'dns', 'gfw'].includes(phase);

function logFailure(action: 'copy' | 'share' | 'upload', error: unknown): void {
  logApp('warn', `[Diagnostics] ${action} failed`, { error: errorMessage(error) });
}

/** The diagnostics screen. A run or an upload goes on to its end when the member leaves. */
export function createDiagnosticsFlow() {
  const tcpTargets = getDefaultProbeTargets();
  const store = createStore<DiagnosticsState>({
    phase: 'idle',
    progress: { completed: 0, total: 0 },
    report: null,
    errorText: null,
    upload: 'idle',
  });

  const onProgress = (phase: Battery, completed: number, total: number) =>
    store.set({ phase, progress: { completed, total } });

  async function handleRunDiagnostic(): Promise<void> {
    if (isRunning(store.get().phase)) return;
    // Sets the phase before the first await, so a second tap in the same moment is already refused
    // by the guard above.
    onProgress('tcp', 0, tcpTargets.length);
    // Clears what belongs to the earlier run. An upload still under way then finds another report
    // and leaves the new state alone.
    store.set({ report: null, errorText: null, upload: 'idle' });
    try {
      store.set({ report: await runFullDiagnostic({ tcpTargets, onProgress }), phase: 'done' });
    } catch (error) {
      store.set({ errorText: errorMessage(error), phase: 'error' });
    }
  }

  async function handleCopyReport(): Promise<void> {
    const { report } = store.get();
    if (!report) return;
    try {
      // A refusal comes as false and not as an error. Throwing turns it into one, so both kinds of
      // failure end in the same log line.
      if (!(await copyText(formatReportAsText(report)))) throw new Error('the clipboard refused the text');
      await showBrandedAlert({ title: '已複製', message: '診斷報告已複製到剪貼簿,可貼到客服訊息中。' });
    } catch (error) {
      logFailure('copy', error);
    }
  }

  async function handleShareReport(): Promise<void> {
    const { report } = store.get();
    if (!report) return;
    try {
      await shareText(formatReportAsText(report), `${brandDisplayName()} 網路診斷報告`);
    } catch (error) {
      logFailure('share', error);
    }
  }

  async function handleUploadReport(): Promise<void> {
    // Keeps the report as it is now, since a new run may replace it during the upload.
    const { report, upload } = store.get();
    if (!report || upload === 'uploading') return;
    // After another run the button speaks of that run's report, which has not been sent.
    const end = (outcome: UploadState) => store.get().report === report && store.set({ upload: outcome });
    store.set({ upload: 'uploading' });
    try {
      await uploadReport(report);
      end('success');
      await showBrandedAlert({ title: '上傳成功', message: '診斷報告已送到後台,工程師會收到通知。' });
    } catch (error) {
      end('failure');
      logFailure('upload', error);
      await showBrandedAlert({ title: '上傳失敗', message: '請確認網路連線後再試,或用「複製」/「分享」手動發給客服。' });
    }
  }

  return {
    store,
    // There is nothing to start or to stop, so leaving the screen interrupts neither a run nor an
    // upload.
    start: () => () => undefined,
    handleRunDiagnostic,
    handleCopyReport,
    handleShareReport,
    handleUploadReport,
  };
}
