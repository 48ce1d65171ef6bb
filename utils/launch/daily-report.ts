import { keyValue } from '@/platform/key-value';
import { DAILY_REPORT_DELAY_MS, DAILY_REPORT_GAP_MS } from '@/settings/launch';
import { reportLogs } from '@/utils/logs/report';
import { attempt } from './attempt';

const KEY = 'last_daily_health_report';

async function sendDailyReport(): Promise<void> {
  const stored = await keyValue.get(KEY);
  const now = Date.now();
  const age = now - Number.parseInt(stored ?? '', 10);
  // A time still to come was written under a wrong clock and must not hold reports back until then.
  if (age >= 0 && age < DAILY_REPORT_GAP_MS) return;
  await reportLogs('auto', { vpnStatus: 'daily_health_report' });
  await keyValue.set(KEY, String(now));
}

/** Sends one log report a day from apps that stay open. Returns the function that calls it off. */
export function scheduleDailyReport(): () => void {
  const timer = setTimeout(() => void attempt(sendDailyReport), DAILY_REPORT_DELAY_MS);
  return () => clearTimeout(timer);
}
