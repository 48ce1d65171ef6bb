import { files } from '@/platform/files';
import { utf8Encode } from '@/utils/common/codec';
import { withSizedHandle, type LogFile } from './log-file';

export type AppendMode = 'created' | 'appended' | 'rewrote';

/** Adds text to a file and tells how. Rejects when the disk has no room for it. */
export async function appendLogLine(file: LogFile, text: string): Promise<AppendMode> {
  const { root, path } = file;
  if (!(await files.exists(root, path))) {
    await files.writeText(root, path, text);
    return 'created';
  }
  let isOpen = false;
  try {
    await withSizedHandle(file, async (handle, size) => {
      isOpen = true;
      handle.offset = size;
      await handle.write(utf8Encode(text));
    });
    return 'appended';
  } catch (error) {
    // A rewrite begins by emptying the file, and a full disk may not take its lines back.
    if (isOpen) throw error;
    // Some devices refuse to open the file for writing in place; the mode tells the log about it.
    await files.writeText(root, path, (await files.readText(root, path)) + text);
    return 'rewrote';
  }
}
