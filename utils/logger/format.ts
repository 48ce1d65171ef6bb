import { twoDigits } from '@/utils/common/two-digits';
import { redactLogText } from '@/utils/logger/redaction';

export type LogLevel = 'info' | 'warn' | 'error' | 'log' | 'debug';

export interface ApiLogEntry {
  /** ISO 8601, UTC. */
  timestamp: string;
  method: string;
  url: string;
  requestTime: number;
  responseTime: number;
  /** Absent when no response arrived. */
  statusCode?: number;
  error?: string;
}

interface AppLogEntry {
  timestamp: string;
  level: LogLevel;
  message: string;
  /** Already redacted. */
  data?: unknown;
}

const DATA_LIMIT = 2048;
const WIDE_DATA_LIMIT = 16384;
const WIDE_TAGS = ['[PreflightDiagnostic]', '[Toast]', '[ConnectionLifecycle]', '[TlsTiming]', '[PathMTU]', '[TcpInfo]'];

/** The device's local time, as 2024/5/6 09:05:03. */
export function localTime(timestamp: string | number): string {
  const date = new Date(timestamp);
  const day = `${date.getFullYear()}/${date.getMonth() + 1}/${date.getDate()}`;
  return `${day} ${[date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(':')}`;
}

export function formatLogEntry(entry: ApiLogEntry): string {
  const { timestamp, method, url, requestTime, responseTime, statusCode, error } = entry;
  const times = `請求時間: ${requestTime}ms | 響應時間: ${responseTime}ms`;
  const status = statusCode ? `[${statusCode}]` : '[ERROR]';
  const reason = error ? ` Error: ${redactLogText(error, 'public')}` : '';
  return `${localTime(timestamp)} | ${method} | ${redactLogText(url, 'public')} | ${times} | ${status}${reason}\n`;
}

function formatData(message: string, data: unknown): string {
  if (data === undefined) return '';
  const text = typeof data === 'string' ? data : (JSON.stringify(data) ?? String(data));
  const limit = WIDE_TAGS.some((tag) => message.includes(tag)) ? WIDE_DATA_LIMIT : DATA_LIMIT;
  if (text.length <= limit) return ` | ${text}`;
  return ` | ${text.slice(0, limit)}...[truncated ${limit}/${text.length} bytes]`;
}

export function formatAppLogEntry({ timestamp, level, message, data }: AppLogEntry): string {
  const levelField = level.toUpperCase().padEnd(5);
  return `${localTime(timestamp)} | [${levelField}] | ${message}${formatData(message, data)}\n`;
}
