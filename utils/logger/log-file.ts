import { files, type FileHandle, type FileRoot } from '@/platform/files';

/** Where a log file lies on the device. */
export interface LogFile {
  root: FileRoot;
  path: string;
}

/** The date in the name of a log file written at this time. It is the UTC date, wherever the phone is. */
export const logDateOf = (time: number): string => new Date(time).toISOString().slice(0, 10);

/** Opens the file for one piece of work that needs its size, and closes it again in every case. */
export async function withSizedHandle<T>(
  { root, path }: LogFile,
  work: (handle: FileHandle, size: number) => Promise<T>,
): Promise<T> {
  const handle = await files.open(root, path);
  try {
    if (handle.size === null) throw new Error('file handle size unavailable');
    return await work(handle, handle.size);
  } finally {
    await handle.close();
  }
}
