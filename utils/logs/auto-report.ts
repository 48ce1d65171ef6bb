import { reportLogs, type LogReportOptions } from '@/utils/logs/report';

/** Sends the logs although nobody asked. Never rejects: a report tells of its own failure, and nobody waits for it. */
export function autoReport(options: LogReportOptions): Promise<unknown> {
  return reportLogs('auto', options).catch(() => undefined);
}
