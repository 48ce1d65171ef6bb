import { files } from '@/platform/files';
import { utf8Encode } from '@/utils/common/codec';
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

const markerLine = (label: string, size: number, kept: string) =>
  `${LOG_TAIL_MARKER} file=${label} bytes=${size} kept=${kept}\n`;

/** The file's text, or its last `cap` bytes behind a marker line; empty when there is no file. */
export async function readLogTail(file: LogFile, label: string, cap = LOG_READ_CAP_BYTES): Promise<string> {
  let size = await files.size(file.root, file.path);
  if (size === null) return '';
  if (size > 0 && size <= cap) return files.readText(file.root, file.path);
  try {
    return await withSizedHandle(file, async (handle, handleSize) => {
      size = handleSize;
      handle.offset = Math.max(0, handleSize - cap);
      const bytes = await handle.read(Math.min(handleSize, cap));
      const text = withoutPadding(bytes);
      if (handleSize <= cap) return decodeLongText(text);
      const firstLineEnd = text.indexOf(LINE_FEED);
      const wholeLines = firstLineEnd < 0 ? '' : await decodeLongText(text.subarray(firstLineEnd + 1));
      return markerLine(label, handleSize, String(bytes.length)) + wholeLines;
    });
  } catch {
    return markerLine(label, size, '0 (tail read unavailable; whole-file read skipped)');
  }
}

async function lastBytes(file: LogFile): Promise<Uint8Array> {
  try {
    return await withSizedHandle(file, (handle, size) => {
      handle.offset = Math.max(0, size - LOG_READ_CAP_BYTES);
      return handle.read(LOG_READ_CAP_BYTES);
    });
  } catch {
    // Some devices refuse to open the file in place.
    return utf8Encode(await files.readText(file.root, file.path)).subarray(-LOG_READ_CAP_BYTES);
  }
}

/** Leaves of a long file what its readers see of it. Nobody may write to it meanwhile. */
export async function cutToTail(file: LogFile, label: string, size: number): Promise<void> {
  const bytes = await lastBytes(file);
  const lines = bytes.subarray(bytes.indexOf(LINE_FEED) + 1);
  const marker = utf8Encode(markerLine(label, size, String(lines.length)));
  const kept = new Uint8Array(marker.length + lines.length);
  kept.set(marker);
  kept.set(lines, marker.length);
  await files.writeBytes(file.root, file.path, kept);
}
