import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { reportLogs } from '@/utils/logs/report';

const CONSECUTIVE_API_ERRORS_FOR_REPORT = 3;
const MAX_REASON_LENGTH = 240;

let failures = 0;
let reported = false;

/** Counts a refusal of the backend. Several in a row send one log report. */
export function trackApiError(reason: string): void {
  failures += 1;
  if (failures < CONSECUTIVE_API_ERRORS_FOR_REPORT || reported) return;
  reported = true;
  void sendReport(`${failures} consecutive failures (${reason.trim().slice(0, MAX_REASON_LENGTH) || 'unknown'})`);
}

export function endFailureRun(): void {
  failures = 0;
  reported = false;
}

async function sendReport(lastError: string): Promise<void> {
  try {
    await reportLogs('auto', { vpnStatus: 'consecutive_api_errors', lastError });
  } catch (error) {
    logApp('warn', '[ApiInterceptor] auto log report failed', { error: errorMessage(error) });
  }
}
