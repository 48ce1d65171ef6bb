import { files } from '@/platform/files';
import { utf8Encode } from '@/utils/common/codec';
import { withSizedHandle, type LogFile } from './log-file';

export type AppendMode = 'created' | 'appended' | 'rewrote';

async function appendBytes(file: LogFile, text: string): Promise<void> {
  await withSizedHandle(file, async (handle, size) => {
    handle.offset = size;
    await handle.write(utf8Encode(text));
  });
}

/** Adds text to a file and tells how. Only a failed rewrite, the last way, reaches the caller. */
export async function appendLogLine(file: LogFile, text: string): Promise<AppendMode> {
  const { root, path } = file;
  if (!(await files.exists(root, path))) {
    await files.writeText(root, path, text);
    return 'created';
  }
  try {
    await appendBytes(file, text);
    return 'appended';
  } catch {
    // Some devices refuse to open the file for writing in place; the mode tells the log about it.
    await files.writeText(root, path, (await files.readText(root, path)) + text);
    return 'rewrote';
  }
}
