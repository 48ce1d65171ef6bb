import { logApp } from '@/utils/logger';
import { getLogReportUserMessage, reportLogs } from '@/utils/logs/report';
import type { DashboardContext } from '../context';

/** The member's own words on a lost connection. He is thanked only once the backend has stored them. */
export function feedbackActions({ store, inputs }: DashboardContext) {
  /** `server` is the name of the node that the form shows. Never rejects. */
  async function submitFeedback(server: string | null): Promise<void> {
    const { feedbackType: type, feedbackText: text, feedbackSending } = store.get();
    if (feedbackSending) return;
    store.set({ feedbackSending: true });
    // A report has no field for the type and the server: they travel in its log.
    logApp('info', 'veltrane feedback', { type, text, server });
    try {
      await reportLogs('manual', { vpnStatus: 'user_manual_report', fullSession: true, userFeedbackText: text });
      // The member may have gone on to another overlay meanwhile.
      store.set({ feedbackText: '', ...(store.get().overlay === 'feedback' && { overlay: null }) });
      inputs.get().showToast('感谢您的反馈，我们已收到', 'success');
    } catch (error) {
      inputs.get().showToast(getLogReportUserMessage(error), 'error');
    } finally {
      store.set({ feedbackSending: false });
    }
  }

  return {
    openFeedback: () => store.set({ overlay: 'feedback' }),
    setFeedbackType: (feedbackType: string) => store.set({ feedbackType }),
    setFeedbackText: (feedbackText: string) => store.set({ feedbackText }),
    submitFeedback,
  };
}
