import { files } from '@/platform/files';
import { decodeLongText } from '@/utils/common/long-text';
import { withSizedHandle, type LogFile } from './log-file';

export const LOG_READ_CAP_BYTES = 4 * 1024 * 1024;
const LINE_FEED = 0x0a;
/** How the line begins that stands for the cut part of a file. */
export const LOG_TAIL_MARKER = '[log-window] tail-read';

/** Some devices fill up what they read with zeros. */
function withoutPadding(bytes: Uint8Array): Uint8Array {
  let end = bytes.length;
  while (end > 0 && bytes[end - 1] === 0) end--;
  return bytes.subarray(0, end);
}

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
      const text = withoutPadding(bytes);
      if (handleSize <= cap) return decodeLongText(text);
      const firstLineEnd = text.indexOf(LINE_FEED);
      const wholeLines = firstLineEnd < 0 ? '' : await decodeLongText(text.subarray(firstLineEnd + 1));
      return marker(String(bytes.length)) + wholeLines;
    });
  } catch {
    return marker('0 (tail read unavailable; whole-file read skipped)');
  }
}
