export type LogReportTrigger = 'auto' | 'manual' | 'admin_request';

export interface LogReportOptions {
  /** What the caller calls the situation. */
  vpnStatus?: string;
  /** The error that led to the report. */
  lastError?: string;
  /** Sends the whole day instead of the last minutes. */
  fullSession?: boolean;
  /** The backend's id, when it asked for the logs. */
  requestId?: string;
  userFeedbackText?: string;
  feedbackTags?: readonly string[];
}

export interface LogEntry {
  /** "singbox" for the engine's own log. */
  source: 'singbox' | 'app';
  content: string;
  startTime?: string;
  endTime: string;
}
