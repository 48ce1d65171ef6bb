/*
 * Keeps the app's files in the browser's database behind the same `Files` interface as on the
 * phone. Paths become keys through `pathOf`, and key ranges pick out a file's parts or all that
 * lies below a directory. Whole-file calls and open handles both end in `readRange` and
 * `writeRange`, which work inside a transaction that their caller opened. A handle keeps its own
 * size and offset in memory.
 */
import { settled, transact } from './database.web';
import type { FileHandle, FileRoot, Files } from './files';

export type { FileHandle, FileRoot, Files } from './files';

/**
 * A file lies in the database in parts of one size under [path, part number], so that a
 * line added to a long log writes one part and not the whole log. A directory that was
 * made is an empty part under its path with a "/" behind it.
 */
const PART_SIZE = 64 * 1024;
const SCHEME = 'browser-file:';

type Key = [path: string, part: number];

/**
 * Trailing slashes go, so an empty path gives `documents` and a directory's marker gets exactly
 * one "/".
 */
const pathOf = (root: FileRoot, path: string) => `${root}/${path}`.replace(/\/+$/, '');
const partsOf = (path: string, from = 0, to = Infinity) => IDBKeyRange.bound([path, from], [path, to]);
/**
 * Keys compare as arrays, so this spans the directory's own marker and everything under it. For
 * `documents/log` it leaves out `documents/log2`.
 */
const below = (path: string) => IDBKeyRange.bound([`${path}/`], [`${path}/\uffff`]);

async function sizeOf(store: IDBObjectStore, path: string): Promise<number | null> {
  // Walking backwards yields the highest part first. The parts before it count as full: a last
  // part 1 with 10 bytes means 65536 + 10 = 65546.
  const last = await settled(store.openCursor(partsOf(path), 'prev'));
  if (!last) return null;
  const [, part] = last.key as Key;
  return part * PART_SIZE + (last.value as Uint8Array).length;
}

async function readRange(store: IDBObjectStore, path: string, start: number, length: number) {
  // Both bounds are included. A read that ends exactly on a boundary also fetches the next part,
  // from which nothing is copied.
  const range = partsOf(path, Math.floor(start / PART_SIZE), Math.floor((start + length) / PART_SIZE));
  // Both requests return the same range in key order, so an index means the same part in each.
  const [keys, parts] = await Promise.all([settled(store.getAllKeys(range)), settled(store.getAll(range))]);
  const bytes = new Uint8Array(length);
  parts.forEach((part: Uint8Array, index) => {
    // Where the part begins within the result, negative when it starts earlier. Reading 10 bytes
    // from 70000 finds part 1 at 65536 - 70000 = -4464, so its bytes 4464 to 4473 land at 0.
    const at = (keys[index] as Key)[1] * PART_SIZE - start;
    bytes.set(part.subarray(Math.max(0, -at), Math.max(0, length - at)), Math.max(0, at));
  });
  return bytes;
}

async function writeRange(store: IDBObjectStore, path: string, start: number, bytes: Uint8Array): Promise<void> {
  for (let written = 0; written < bytes.length; ) {
    const position = start + written;
    const part = Math.floor(position / PART_SIZE);
    const at = position % PART_SIZE;
    // Stops at the end of the part: 10 bytes written at 65530 put 6 into part 0 and 4 into part 1.
    const piece = bytes.subarray(written, written + PART_SIZE - at);
    const before = await settled<Uint8Array | undefined>(store.get([path, part]));
    // As long as the longer of the old and the new content, so bytes behind the written piece
    // survive.
    const after = new Uint8Array(Math.max(before?.length ?? 0, at + piece.length));
    if (before) after.set(before);
    after.set(piece, at);
    await settled(store.put(after, [path, part]));
    written += piece.length;
  }
}

/**
 * An empty part 0 is what makes a file of no bytes exist.
 */
const makeEmpty = (store: IDBObjectStore, path: string) => settled(store.put(new Uint8Array(), [path, 0]));

async function open(path: string): Promise<FileHandle> {
  let size = await transact('files', 'readwrite', async (store) => {
    const found = await sizeOf(store, path);
    if (found === null) await makeEmpty(store, path);
    return found ?? 0;
  });
  let offset = 0;
  return {
    get size() {
      return size;
    },
    get offset() {
      return offset;
    },
    set offset(value: number) {
      offset = value;
    },
    read: (length) => {
      const start = offset;
      const available = Math.max(0, Math.min(length, size - start));
      // Moves before the database answers, so a second call made without waiting takes the next
      // range. `write` does the same.
      offset += available;
      return transact('files', 'readonly', (store) => readRange(store, path, start, available));
    },
    write: (bytes) => {
      const start = offset;
      offset += bytes.length;
      size = Math.max(size, offset);
      return transact('files', 'readwrite', (store) => writeRange(store, path, start, bytes));
    },
    close: async () => undefined,
  };
}

async function readAll(path: string): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = await transact('files', 'readonly', async (store) => {
    const size = await sizeOf(store, path);
    return size === null ? null : readRange(store, path, 0, size);
  });
  if (!bytes) throw new Error(`no such file: ${path}`);
  return bytes;
}

const writeAll = (path: string, bytes: Uint8Array) =>
  transact('files', 'readwrite', async (store) => {
    // All three steps share one transaction: if one request fails, the old content stays. Deleting
    // first keeps a shorter text from leaving old parts behind.
    await settled(store.delete(partsOf(path)));
    await makeEmpty(store, path);
    await writeRange(store, path, 0, bytes);
  });

/** The file behind an address that `files.uri` gave. */
export async function readFileAt(uri: string): Promise<{ name: string; bytes: Uint8Array<ArrayBuffer> }> {
  if (!uri.startsWith(SCHEME)) throw new Error('not a file of this app');
  const path = uri.slice(SCHEME.length);
  return { name: path.slice(path.lastIndexOf('/') + 1), bytes: await readAll(path) };
}

export const files: Files = {
  exists: (root, path) =>
    transact('files', 'readonly', async (store) => {
      const name = pathOf(root, path);
      // The second lookup finds directories, whether made explicitly or merely implied by a file
      // below them.
      const found = [await settled(store.getKey(partsOf(name))), await settled(store.getKey(below(name)))];
      return found.some((key) => key !== undefined);
    }),
  size: (root, path) => transact('files', 'readonly', (store) => sizeOf(store, pathOf(root, path))),
  list: async (root, path) => {
    const directory = pathOf(root, path);
    const keys = await transact('files', 'readonly', (store) => settled(store.getAllKeys(below(directory))));
    // Each file has one part 0, so a long file is named once.
    const names = (keys as Key[]).flatMap(([name, part]) => (part === 0 ? [name.slice(directory.length + 1)] : []));
    // An empty name is the directory's own marker; one with a "/" lies deeper or marks a
    // subdirectory.
    return names.filter((name) => name !== '' && !name.includes('/'));
  },
  makeDirectory: async (root, path) => {
    await transact('files', 'readwrite', (store) => makeEmpty(store, `${pathOf(root, path)}/`));
  },
  readText: async (root, path) => new TextDecoder().decode(await readAll(pathOf(root, path))),
  writeText: (root, path, text) => writeAll(pathOf(root, path), new TextEncoder().encode(text)),
  writeBytes: (root, path, bytes) => writeAll(pathOf(root, path), bytes),
  delete: (root, path) =>
    transact('files', 'readwrite', async (store) => {
      await settled(store.delete(partsOf(pathOf(root, path))));
      await settled(store.delete(below(pathOf(root, path))));
    }),
  open: (root, path) => open(pathOf(root, path)),
  uri: (root, path) => `${SCHEME}${pathOf(root, path)}`,
};
