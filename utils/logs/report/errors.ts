type LogReportErrorCode = 'empty_logs' | 'http' | 'invalid_receipt' | 'business' | 'network';

/** Why a report was not stored, with a text fit to show. */
export class LogReportError extends Error {
  override readonly name = 'LogReportError';
  readonly retryable: boolean;
  /** The HTTP status, when that was the reason. */
  readonly status: number | undefined;

  constructor(
    readonly code: LogReportErrorCode,
    readonly userMessage: string,
    { retryable = false, status }: { retryable?: boolean; status?: number } = {},
  ) {
    super(userMessage);
    this.retryable = retryable;
    this.status = status;
  }
}

export function getLogReportUserMessage(error: unknown): string {
  return (error instanceof Error && error.message) || '後台沒有確認收到日誌，請稍後重試';
}
