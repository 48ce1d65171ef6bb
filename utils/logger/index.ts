export { appendLogLine } from './append';
export type { ApiLogEntry, LogLevel } from './format';
export { logDateOf, type LogFile } from './log-file';
export { logApp, Logger, logger } from './logger';
export { LOG_READ_CAP_BYTES, LOG_TAIL_MARKER, readLogTail } from './tail';
