import { devConsole, isConsolePrivate } from '@/platform/console';
import { files } from '@/platform/files';
import { systemClock, type Clock } from '@/utils/common/clock';
import { redactLogValue, redactLongLogText, type RedactionMode } from '@/utils/logger/redaction';
import { appendLogLine, type AppendMode } from './append';
import { formatAppLogEntry, formatLogEntry, localTime, type ApiLogEntry, type LogLevel } from './format';
import { logDateOf, type LogFile } from './log-file';
import { LogSizeLimit } from './size-limit';
import { readLogTail } from './tail';

type LogKind = 'api' | 'app';

const DIRECTORY = 'logs';
const FILE_NAME = /^(api|app)-(.*)\.log$/;

const fileName = (kind: LogKind, date: string) => `${kind}-${date}.log`;
const fileOf = (kind: LogKind, date: string): LogFile => ({ root: 'documents', path: `${DIRECTORY}/${fileName(kind, date)}` });
const exists = ({ root, path }: LogFile) => files.exists(root, path);

async function listDates(kinds: readonly string[]): Promise<string[]> {
  const names = await files.list('documents', DIRECTORY);
  const dates = names.flatMap((name) => {
    const [, kind = '', date = ''] = FILE_NAME.exec(name) ?? [];
    return kinds.includes(kind) ? [date] : [];
  });
  return [...new Set(dates)].sort().reverse();
}

async function deleteFile(file: LogFile): Promise<boolean> {
  if (!(await exists(file))) return false;
  await files.delete(file.root, file.path);
  return true;
}

/** Tries them all, whichever fails, and then rejects with the first failure. */
async function deleteDates(dates: readonly string[]): Promise<boolean> {
  const ofDate = (date: string) => [fileOf('api', date), fileOf('app', date)];
  const outcomes = await Promise.allSettled(dates.flatMap(ofDate).map(deleteFile));
  const failed = outcomes.find((outcome) => outcome.status === 'rejected');
  if (failed) throw failed.reason;
  return outcomes.some((outcome) => outcome.status === 'fulfilled' && outcome.value);
}

function echo(level: LogLevel, message: string, data: unknown): void {
  if (!isConsolePrivate) return;
  const label = `[${level.toUpperCase()}]`;
  try {
    devConsole.log(label, message, ...(data === undefined ? [] : [redactLogValue(data)]));
  } catch {
    // Data that cannot be read has failed the write already; a rejection would count as a crash.
    devConsole.log(label, message);
  }
}

/** The device's diagnostic logs: one file a UTC day for backend requests and one for everything else. */
export class Logger {
  readonly maxLogFiles = 30;
  /** Tails of the chains that keep the writes of each kind in call order; they never reject. */
  private readonly queues: Record<LogKind, Promise<unknown>> = { api: Promise.resolve(), app: Promise.resolve() };
  private readonly limits: Record<LogKind, LogSizeLimit> = { api: new LogSizeLimit(), app: new LogSizeLimit() };
  private lastAppendMode: AppendMode | null = null;

  constructor(private readonly clock: Clock = systemClock) {}

  /** Resolves to whether the line is in the file. */
  async logApp(level: LogLevel, message: string, data?: unknown): Promise<boolean> {
    try {
      const timestamp = new Date(this.clock.now()).toISOString();
      const entry = { timestamp, level, message, data: redactLogValue(data, '', 0, 'admin') };
      await this.enqueueWrite('app', formatAppLogEntry(entry));
      return true;
    } catch (error) {
      devConsole.error('[ERROR] 写入应用日志失败:', redactLogValue(error));
      return false;
    } finally {
      echo(level, message, data);
    }
  }

  async logApi(entry: ApiLogEntry): Promise<void> {
    try {
      await this.enqueueWrite('api', formatLogEntry(entry));
    } catch (error) {
      devConsole.error('写入日志失败:', error);
      return;
    }
    void this.cleanOldLogs();
  }

  /** Waits for every write asked for before this call. */
  async flush(): Promise<void> {
    await Promise.all(Object.values(this.queues));
  }

  /** Both logs of one UTC date, or null when there is nothing to read. */
  async getLogsByDate(date: string, mode: RedactionMode = 'public'): Promise<string | null> {
    try {
      const api = await this.readTail('api', date);
      const app = await this.readTail('app', date);
      const text = (api && `=== API 日志 ===\n${api}\n\n`) + (app && `=== 应用日志 ===\n${app}`);
      return text === '' ? null : await redactLongLogText(text, mode);
    } catch (error) {
      devConsole.error('读取日志失败:', error);
      return null;
    }
  }

  async getAppLogsByDate(date: string, mode: RedactionMode = 'public'): Promise<string | null> {
    try {
      if (!(await exists(fileOf('app', date)))) return null;
      return await redactLongLogText(await this.readTail('app', date), mode);
    } catch (error) {
      devConsole.error('读取应用日志失败:', error);
      return null;
    }
  }

  /** The dates that have a log file, newest first. */
  async getAllLogFiles(): Promise<string[]> {
    return listDates(['api', 'app']).catch((error: unknown) => {
      devConsole.error('获取日志文件列表失败:', error);
      return [];
    });
  }

  async getAllAppLogFiles(): Promise<string[]> {
    return listDates(['app']).catch((error: unknown) => {
      devConsole.error('获取应用日志文件列表失败:', error);
      return [];
    });
  }

  /** Resolves to whether a file was there and is gone. */
  async deleteLogFile(date: string): Promise<boolean> {
    return deleteDates([date]).catch((error: unknown) => {
      devConsole.error('删除日志文件失败:', error);
      return false;
    });
  }

  /** Resolves to false when any log file may have stayed. */
  async clearAllLogs(): Promise<boolean> {
    try {
      await deleteDates(await listDates(['api', 'app']));
      return true;
    } catch (error) {
      devConsole.error('清空日志失败:', error);
      return false;
    }
  }

  /** Keeps the log files of the newest dates. */
  async cleanOldLogs(): Promise<void> {
    const dates = await this.getAllLogFiles();
    for (const date of dates.slice(this.maxLogFiles)) await this.deleteLogFile(date);
  }

  private enqueueWrite(kind: LogKind, line: string): Promise<void> {
    const write = this.queues[kind].then(() => this.appendLogLine(kind, line));
    this.queues[kind] = write.catch(() => undefined);
    return write;
  }

  /** The file is that of the day when the write runs; the line keeps the time of the call. */
  private async appendLogLine(kind: LogKind, line: string): Promise<void> {
    await files.makeDirectory('documents', DIRECTORY);
    const now = this.clock.now();
    const date = logDateOf(now);
    const file = fileOf(kind, date);
    const mode = await appendLogLine(file, line);
    await this.limits[kind].keep(file, fileName(kind, date), line.length);
    if (mode === 'created' || mode === this.lastAppendMode) return;
    this.lastAppendMode = mode;
    await appendLogLine(file, `${localTime(now)} | [INFO ] | [Logger] append mode=${mode}\n`);
  }

  private readTail(kind: LogKind, date: string): Promise<string> {
    return readLogTail(fileOf(kind, date), fileName(kind, date));
  }
}

export const logger = new Logger();

/** Writes a line to the app log. It returns at once, and a failed write stays its own business. */
export function logApp(level: LogLevel, message: string, data?: unknown): void {
  void logger.logApp(level, message, data);
}
