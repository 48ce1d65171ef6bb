import { files } from '@/platform/files';
import { utf8Decode } from '@/utils/codec';
import { withSizedHandle, type LogFile } from './log-file';

export const LOG_READ_CAP_BYTES = 4 * 1024 * 1024;
/** How the line begins that stands for the cut part of a file. */
export const LOG_TAIL_MARKER = '[log-window] tail-read';

const withoutPadding = (text: string) => text.replace(/\0+$/, '');

/** The file's text, or its last `cap` bytes behind a marker line; empty when there is no file. */
export async function readLogTail(file: LogFile, label: string, cap = LOG_READ_CAP_BYTES): Promise<string> {
  let size = await files.size(file.root, file.path);
  if (size === null) return '';
  if (size > 0 && size <= cap) return files.readText(file.root, file.path);
  const marker = (kept: string) => `${LOG_TAIL_MARKER} file=${label} bytes=${size} kept=${kept}\n`;
  try {
    return await withSizedHandle(file, async (handle, handleSize) => {
      size = handleSize;
      handle.offset = Math.max(0, handleSize - cap);
      const bytes = await handle.read(Math.min(handleSize, cap));
      const text = withoutPadding(utf8Decode(bytes));
      if (handleSize <= cap) return text;
      const firstLineEnd = text.indexOf('\n');
      return marker(String(bytes.length)) + (firstLineEnd < 0 ? '' : text.slice(firstLineEnd + 1));
    });
  } catch {
    return marker('0 (tail read unavailable; whole-file read skipped)');
  }
}
