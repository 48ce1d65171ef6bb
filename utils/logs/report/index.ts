export { APP_LOG_TRUNCATION_MARKER, windowAppLogLines } from './app-log-window';
export { getLogReportUserMessage, LogReportError } from './errors';
export { ALL_NORMAL_TAG_KEY, FEEDBACK_TAG_OPTIONS, FEEDBACK_TEXT_LENGTH, toggleFeedbackTag } from './feedback-tags';
export type { LogReportReceipt } from './receipt';
export { reportLogs } from './report';
export { provideReportSources } from './sources';
export type { LogReportOptions } from './types';
