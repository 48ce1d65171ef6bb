import { showBrandedActionPrompt } from '@/utils/notices/prompt';
import type { DashboardContext } from '../../context';
import { closeForQuota } from '../../plan/teardown';

export interface EndNotice {
  title: string;
  message: string;
}

export const EXPIRY_NOTICES = {
  traffic: { title: '流量已用完', message: '今日流量已用完，明天 00:00 重置' },
  duration: { title: '連線時間已到', message: '本次連線時間已達上限，請稍後重新連線' },
} satisfies Record<string, EndNotice>;

/** Takes the tunnel down, tells the user why, and offers him more. */
export async function endConnection(context: DashboardContext, notice: EndNotice): Promise<void> {
  closeForQuota(context);
  const choice = await showBrandedActionPrompt({
    ...notice,
    iconName: 'warning',
    actions: [
      { key: 'ok', label: '確定', variant: 'secondary' },
      { key: 'upgrade', label: '升級帳號', variant: 'primary' },
    ],
  });
  if (choice === 'upgrade') context.actions.notices.handleUpgrade();
}
