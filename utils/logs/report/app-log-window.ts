import { devConsole } from '@/platform/console';
import { LOG_TAIL_MARKER, logDateOf, logger } from '@/utils/logger';
import { filterLongAppLogText } from '@/utils/logs/engine-log';

export const APP_LOG_TRUNCATION_MARKER = '[log-window] truncated';
const MAX_LINES = 5_000;

interface WindowedLog {
  text: string;
  truncated: boolean;
}

function countNewlines(text: string): number {
  let count = 0;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count++;
  return count;
}

function tailReadMarkers(text: string): string[] {
  const lines: string[] = [];
  for (let at = text.indexOf(LOG_TAIL_MARKER); at >= 0; at = text.indexOf(LOG_TAIL_MARKER, at + 1)) {
    const end = text.indexOf('\n', at);
    if (at === 0 || text[at - 1] === '\n') lines.push(text.slice(at, end < 0 ? text.length : end));
  }
  return lines;
}

/** Leaves the last lines of a longer text, behind a line that says so. */
export function windowAppLogLines(text: string, maxLines: number): WindowedLog {
  const total = countNewlines(text) + 1;
  if (total <= maxLines) return { text, truncated: false };
  let cut = text.length;
  for (let line = 0; line < maxLines; line++) cut = text.lastIndexOf('\n', cut - 1);
  const note = `total=${total} kept=${maxLines} (earlier lines dropped, incl. connection-start nodeId markers)`;
  const lines = [`${APP_LOG_TRUNCATION_MARKER}: ${note}`, ...tailReadMarkers(text.slice(0, cut)), text.slice(cut + 1)];
  return { text: lines.join('\n'), truncated: true };
}

/** Today's API and app logs, redacted; empty when there are none. */
export async function readAppLog(isWindowed: boolean): Promise<WindowedLog> {
  try {
    const text = (await logger.getLogsByDate(logDateOf(Date.now()), 'admin')) ?? '';
    const window = isWindowed ? windowAppLogLines(text, MAX_LINES) : { text, truncated: false };
    return { ...window, text: await filterLongAppLogText(window.text) };
  } catch (error) {
    devConsole.warn('讀取 app 日誌失敗:', error);
    return { text: '', truncated: false };
  }
}
