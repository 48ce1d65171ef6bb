import { errorMessage } from '@/utils/common/check';
import { autoReport } from '@/utils/logs/auto-report';

const LONGEST_ERROR_TEXT = 500;

interface CrashFacts {
  error: string;
  errorName: string;
  stack: string | undefined;
}

export function crashFacts(error: unknown): CrashFacts {
  const isError = error instanceof Error;
  return {
    error: errorMessage(error),
    errorName: isError ? error.name : 'unknown',
    stack: isError ? error.stack : undefined,
  };
}

/** Sends the logs around a crash to the backend. */
export function sendCrashReport(vpnStatus: string, errorText: string | undefined): void {
  const lastError = errorText?.slice(0, LONGEST_ERROR_TEXT);
  // A failure that escaped here would come back as the next crash, and that one's report as another, without end.
  void autoReport({ vpnStatus, ...(lastError && { lastError }) });
}
