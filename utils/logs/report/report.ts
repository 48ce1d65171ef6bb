/*
 * Gathers facts about the device and the logs of engine and app, redacts them and posts them to
 * the backend, whose receipt is the result. A manual report first measures the connection, and the
 * logger is flushed before the logs are read, so that lines written by the earlier steps can be
 * part of the report. Errors that are already a LogReportError pass through with their kind;
 * others become a retryable network error.
 */
import { devConsole } from '@/platform/console';
import { apiHeaders, backendFetch, formatApiRouteStatusLine } from '@/utils/backend/fetch';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { within } from '@/utils/common/deadline';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp, logger } from '@/utils/logger';
import { redactLogText, redactLogValue, redactLongLogText } from '@/utils/logger/redaction';
import { buildConnModeHeaderLine } from '@/utils/routing/content-reach';
import { readAppLog } from './app-log-window';
import { compressToBase64, jsonParts } from './body';
import { readEngineLog } from './engine-log-window';
import { LogReportError } from './errors';
import { networkTypeToken } from './network-type';
import { prewarmManualReport } from './prewarm';
import { readReceipt, type LogReportReceipt } from './receipt';
import { collectSystemInfo } from './system-info';
import type { LogEntry, LogReportOptions, LogReportTrigger } from './types';

const WINDOW_MS = 10 * 60_000;
const FLUSH_LIMIT_MS = 2_000;
const UPLOAD_TIMEOUT_MS = 30_000;

function connectionModeLine(): string | null {
  try {
    return buildConnModeHeaderLine();
  } catch (error) {
    devConsole.warn('[reportLogs] no connection mode:', error);
    return null;
  }
}

async function collectLogs(isWindowed: boolean): Promise<LogEntry[]> {
  const since = isWindowed ? Date.now() - WINDOW_MS : null;
  const [engineLog, appLog] = await Promise.all([readEngineLog(since), readAppLog(isWindowed)]);
  // This check comes before the status lines are added, as they would make an empty app log look
  // filled.
  if (engineLog === '' && appLog.text === '') return [];
  const now = Date.now();
  const endTime = new Date(now).toISOString();
  const times = { ...(isWindowed && { startTime: new Date(now - WINDOW_MS).toISOString() }), endTime };
  const appLines = [formatApiRouteStatusLine(), connectionModeLine(), appLog.text].filter(Boolean).join('\n');
  // A truncated app log gets no startTime, since it need not hold the whole window. A full session
  // has none in either entry.
  const app: LogEntry = { source: 'app', content: appLines, ...(appLog.truncated ? { endTime } : times) };
  return engineLog === '' ? [app] : [{ source: 'singbox', content: engineLog, ...times }, app];
}

async function requestHeaders(): Promise<Record<string, string>> {
  const token = await tokenManager.getBearerToken();
  return { 'Content-Type': 'application/json', ...apiHeaders(), ...(token && { Authorization: `Bearer ${token}` }) };
}

async function upload(trigger: LogReportTrigger, options: LogReportOptions): Promise<LogReportReceipt> {
  const { fullSession, requestId } = options;
  if (trigger === 'manual') {
    // A failed measurement is only noted on the console; the report goes out without it.
    await prewarmManualReport().catch((error: unknown) => devConsole.warn('[reportLogs] prewarm failed:', error));
  }
  const systemInfo = redactLogValue(collectSystemInfo(options, await networkTypeToken()), '', 0, 'admin');
  // A flush that hangs holds the report up for two seconds at most, though the newest lines may
  // then be missing.
  await within(logger.flush(), FLUSH_LIMIT_MS, undefined);
  const logs = await collectLogs(fullSession !== true);
  if (logs.length === 0) throw new LogReportError('empty_logs', '目前沒有可上傳的診斷日誌');
  // The entries are changed in place before a body is built, so the compressed form and the raw
  // fallback both carry redacted text.
  for (const entry of logs) entry.content = await redactLongLogText(entry.content, 'admin');

  const fields = { trigger, requestId: requestId && redactLogText(requestId, 'admin'), systemInfo };
  const headers = await requestHeaders();
  let body: string;
  try {
    body = await compressToBase64(jsonParts(fields, logs));
    // Set only after the compression has succeeded. Set earlier, it would stay when compression
    // throws, and raw JSON would go out marked as base64.
    headers['X-Body-Transfer'] = 'base64';
  } catch (error) {
    devConsole.warn('[reportLogs] gzip/base64 失敗,退回 raw JSON:', error);
    // The parts are made anew, so it does not matter how many the failed attempt had already
    // taken.
    body = [...jsonParts(fields, logs)].join('');
  }
  const path = apiRoutes[ROUTE_KEYS.logReportRoute];
  return readReceipt(await backendFetch(path, { method: 'POST', headers, body, timeoutMs: UPLOAD_TIMEOUT_MS }));
}

/**
 * Sends the device's diagnostic logs to the backend. Resolves only when the backend says
 * that it stored them, and rejects with a `LogReportError` otherwise. It never tries again.
 */
export async function reportLogs(trigger: LogReportTrigger, options: LogReportOptions = {}): Promise<LogReportReceipt> {
  try {
    const receipt = await upload(trigger, options);
    logApp('info', `日誌上報成功 (trigger: ${trigger}, id: ${receipt.id})`);
    return receipt;
  } catch (error) {
    devConsole.warn('日誌上報失敗（不重試）:', error);
    if (error instanceof LogReportError) throw error;
    throw new LogReportError('network', '無法把日誌送到後台，請確認網路後重試', { retryable: true });
  }
}
