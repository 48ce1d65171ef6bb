/*
 * Plays a file system in memory, as a flat map from root and path to bytes. A directory has no
 * entry of its own, so it exists only while some file lies below it. Most operations first await
 * `allow`, which throws if a test has marked them as failing, and then work straight on the map.
 * An open handle holds only a key and an offset.
 */
import type { FileHandle, FileRoot, Files } from '@/platform/files';

/** File contents by root and path; a test may read and change them. */
export const contents = new Map<string, Uint8Array>();
/** A full disk fails "write", an addition to a file that is there. */
export const failing = new Set<keyof Files | 'write'>();

const keyOf = (root: FileRoot, path: string) => `${root}/${path}`;

/** Whether a file is the one at a path, or lies in the directory there. */
const isAt = (path: string) => (key: string) => key === path || key.startsWith(`${path}/`);

async function allow(operation: keyof Files | 'write'): Promise<void> {
  if (failing.has(operation)) throw new Error(`${operation} failed`);
}

function open(key: string): FileHandle {
  // Looked up at each use, so a handle sees what others wrote meanwhile; a file deleted under it
  // reads as empty.
  const current = () => contents.get(key) ?? new Uint8Array();
  let offset = 0;
  return {
    get size() {
      return current().length;
    },
    get offset() {
      return offset;
    },
    set offset(value: number) {
      offset = value;
    },
    read: async (length) => {
      const part = current().slice(offset, offset + length);
      // Moves by the bytes found, not those asked for: with 10 bytes and offset 8, a read of 5
      // returns 2 and stops at 10.
      offset += part.length;
      return part;
    },
    write: async (bytes) => {
      await allow('write');
      const before = current();
      // Keeps the tail when writing inside the file and grows past its end: 10 bytes, offset 8 and
      // 5 new ones make 13.
      const after = new Uint8Array(Math.max(before.length, offset + bytes.length));
      after.set(before);
      after.set(bytes, offset);
      contents.set(key, after);
      offset += bytes.length;
    },
    close: async () => undefined,
  };
}

export const files: Files = {
  exists: async (root, path) => {
    await allow('exists');
    return [...contents.keys()].some(isAt(keyOf(root, path)));
  },
  size: async (root, path) => contents.get(keyOf(root, path))?.length ?? null,
  list: async (root, path) => {
    await allow('list');
    const prefix = `${keyOf(root, path)}/`;
    const names = [...contents.keys()].filter((key) => key.startsWith(prefix)).map((key) => key.slice(prefix.length));
    // Only files directly in the directory are named; `a/b` is dropped and its directory `a` is
    // not listed.
    return names.filter((name) => !name.includes('/'));
  },
  makeDirectory: () => allow('makeDirectory'),
  readText: async (root, path) => {
    await allow('readText');
    const bytes = contents.get(keyOf(root, path));
    if (!bytes) throw new Error('no such file');
    return new TextDecoder().decode(bytes);
  },
  writeText: async (root, path, text) => {
    await allow('writeText');
    contents.set(keyOf(root, path), new TextEncoder().encode(text));
  },
  writeBytes: async (root, path, bytes) => {
    await allow('writeBytes');
    // A copy, so the caller may reuse its array without changing the file.
    contents.set(keyOf(root, path), bytes.slice());
  },
  delete: async (root, path) => {
    await allow('delete');
    [...contents.keys()].filter(isAt(keyOf(root, path))).forEach((key) => contents.delete(key));
  },
  open: async (root, path) => {
    await allow('open');
    const key = keyOf(root, path);
    if (!contents.has(key)) contents.set(key, new Uint8Array());
    return open(key);
  },
  uri: (root, path) => `file:///${keyOf(root, path)}`,
};
