export { APP_LOG_TRUNCATION_MARKER, windowAppLogLines } from './app-log-window';
export { getLogReportUserMessage, LogReportError, type LogReportErrorCode } from './errors';
export type { LogReportReceipt } from './receipt';
export { reportLogs } from './report';
export { provideReportSources, type ProbeArgs, type ReportSources } from './sources';
export type { LogReportOptions, LogReportTrigger } from './types';
