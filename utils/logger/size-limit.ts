import { devConsole } from '@/platform/console';
import { files } from '@/platform/files';
import type { LogFile } from './log-file';
import { cutToTail } from './tail';

const LOG_LIMIT_BYTES = 12 * 1024 * 1024;
/** Asking for the size at each line would cost more than the line. */
const CHECK_EVERY_CHARS = 1024 * 1024;

/** Keeps a day's log from filling the phone: in an outage the engine writes over 100 MB an hour. */
export class LogSizeLimit {
  /** A process may come upon a long log. */
  private unchecked = CHECK_EVERY_CHARS;

  /** Call it after each write and before the next. */
  async keep(file: LogFile, label: string, written: number): Promise<void> {
    this.unchecked += written;
    if (this.unchecked < CHECK_EVERY_CHARS) return;
    this.unchecked = 0;
    try {
      const size = await files.size(file.root, file.path);
      if (size !== null && size > LOG_LIMIT_BYTES) await cutToTail(file, label, size);
    } catch (error) {
      // The line itself is written. The next check tries again.
      devConsole.warn('[Logger] a long log was not cut:', error);
    }
  }
}
