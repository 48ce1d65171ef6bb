import { devConsole } from '@/platform/console';
import { mapLongText } from '@/utils/common/long-text';
import { LOG_TAIL_MARKER, readLogTail } from '@/utils/logger';
import { filterLongStderrText } from '@/utils/logs/engine-log';

const FILE = 'stderr.log';
const TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d/;

/** The device's local time in the engine's form, which sorts like the time itself. */
function localStamp(at: number): string {
  const shifted = new Date(at - new Date(at).getTimezoneOffset() * 60_000);
  return shifted.toISOString().slice(0, 'YYYY-MM-DDTHH:MM:SS'.length);
}

/** Leaves the lines since a time, and those without a time after them. It may add empty lines. */
async function linesSince(text: string, since: number): Promise<string> {
  const first = localStamp(Math.ceil(since / 1000) * 1000);
  const markers: string[] = [];
  let hasTaken = false;
  const isTaken = (line: string) => {
    if (line.startsWith(LOG_TAIL_MARKER)) {
      markers.push(line);
      return false;
    }
    const time = TIME.exec(line)?.[0];
    const takes = time === undefined ? hasTaken : time >= first;
    hasTaken ||= takes;
    return takes;
  };
  const taken = await mapLongText(text, (lines) => `${lines.split('\n').filter(isTaken).join('\n')}\n`);
  return [...markers, taken].join('\n');
}

/** The engine's own log, without what is routine; empty when there is none. */
export async function readEngineLog(since: number | null): Promise<string> {
  try {
    const text = await readLogTail({ root: 'cache', path: FILE }, FILE);
    return await filterLongStderrText(since === null ? text : await linesSince(text, since));
  } catch (error) {
    devConsole.warn('讀取 singbox 日誌失敗:', error);
    return '';
  }
}
