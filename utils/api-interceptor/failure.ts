import { recordBoApiOutcome } from '@/utils/backend/connect-reachability';
import { classifyFetchFailure } from '@/utils/backend/fetch';
import { isTicketDenyError } from '@/utils/backend/message';
import { errorMessage } from '@/utils/common/check';
import { logCall, logFailure, toastUnlessSilent, type Call } from './call';
import { diagnoseNetwork } from './connectivity-check';
import { isAnswer } from './errors';

const isTimeout = (error: unknown) => classifyFetchFailure(error) === 'timeout';

function failModeOf(error: unknown): 'timeout' | 'server' | 'network' {
  if (isTimeout(error)) return 'timeout';
  return isTicketDenyError(error) || error instanceof SyntaxError ? 'server' : 'network';
}

/** Tells the member, the logs and the reachability tracker of an attempt that failed. */
export function reportFailedCall(call: Call, error: unknown): void {
  const elapsedMs = Date.now() - call.startedAt;
  const answered = isAnswer(error);
  recordBoApiOutcome(elapsedMs, !answered);

  const timedOut = isTimeout(error);
  const text = timedOut ? `请求超时 (${call.timeoutMs}ms)` : errorMessage(error);
  if (timedOut) {
    toastUnlessSilent(call, '请求超时，请稍后重试');
    void diagnoseNetwork();
  } else if (!answered) {
    // The error's own words are for the log: they are technical, and may name a host.
    toastUnlessSilent(call, '请求失败，请稍后重试');
  }

  if (answered && !isTicketDenyError(error)) return;
  logCall(call, elapsedMs, { error: text }, call.startedAt);
  logFailure(call, elapsedMs, {
    error: text,
    failmode: failModeOf(error),
    budgetMs: call.timeoutMs,
    overBudgetMs: Math.max(0, elapsedMs - call.timeoutMs),
  });
}
