import { Directory, File, FileMode, Paths } from 'expo-file-system';

export type FileRoot = 'documents' | 'cache';

/** An open file. Reads and writes start at `offset` and move it on. */
export interface FileHandle {
  readonly size: number | null;
  offset: number;
  read(length: number): Promise<Uint8Array>;
  write(bytes: Uint8Array): Promise<void>;
  close(): Promise<void>;
}

/** The app's own files. A path is a root and names below it, joined with "/". */
export interface Files {
  /** Whether there is a file or a directory. */
  exists(root: FileRoot, path: string): Promise<boolean>;
  /** Bytes in a file, or null when it is not there. */
  size(root: FileRoot, path: string): Promise<number | null>;
  /** Names of the files in a directory; none when it is not there. */
  list(root: FileRoot, path: string): Promise<readonly string[]>;
  makeDirectory(root: FileRoot, path: string): Promise<void>;
  readText(root: FileRoot, path: string): Promise<string>;
  writeText(root: FileRoot, path: string, text: string): Promise<void>;
  /** Puts these bytes in the place of all that the file held. */
  writeBytes(root: FileRoot, path: string, bytes: Uint8Array): Promise<void>;
  /** Removes a file, or a directory with all that is in it. What is not there needs no removing. */
  delete(root: FileRoot, path: string): Promise<void>;
  /** Opens a file for reading and writing, and makes it when it is not there. */
  open(root: FileRoot, path: string): Promise<FileHandle>;
  /** The address that the share sheet and image views take. */
  uri(root: FileRoot, path: string): string;
}

const MOST_KEPT = 100;

/**
 * The library builds each of its objects through a URL parser written in script, which would take most of
 * a log line's time. They hold nothing but their address, so one serves its path for good.
 */
function keptByPath<Entry>(Kind: new (base: Directory, path: string) => Entry) {
  const kept = new Map<string, Entry>();
  return (root: FileRoot, path: string): Entry => {
    const key = `${root}/${path}`;
    const known = kept.get(key);
    if (known) return known;
    if (kept.size >= MOST_KEPT) kept.clear();
    const entry = new Kind(root === 'documents' ? Paths.document : Paths.cache, path);
    kept.set(key, entry);
    return entry;
  };
}

const fileAt = keptByPath(File);
const directoryAt = keptByPath(Directory);
const nameIn = (uri: string) => decodeURIComponent(uri.slice(uri.lastIndexOf('/') + 1));

function openFile(root: FileRoot, path: string): FileHandle {
  const file = fileAt(root, path);
  if (!file.exists) file.create({ intermediates: true });
  const handle = file.open(FileMode.ReadWrite);
  return {
    get size() {
      return handle.size;
    },
    get offset() {
      return handle.offset ?? 0;
    },
    set offset(value: number) {
      handle.offset = value;
    },
    read: async (length) => handle.readBytes(length),
    write: async (bytes) => handle.writeBytes(bytes),
    close: async () => handle.close(),
  };
}

async function write(root: FileRoot, path: string, content: string | Uint8Array): Promise<void> {
  const file = fileAt(root, path);
  if (!file.exists) file.create({ intermediates: true });
  file.write(content);
}

export const files: Files = {
  exists: async (root, path) => Paths.info(fileAt(root, path).uri).exists,
  size: async (root, path) => {
    const file = fileAt(root, path);
    return file.exists ? file.size : null;
  },
  list: async (root, path) => {
    const directory = directoryAt(root, path);
    if (!directory.exists) return [];
    // Its `list` would build an object for every entry, and parse the address again for the name.
    return directory.listAsRecords().flatMap(({ isDirectory, uri }) => (isDirectory ? [] : [nameIn(uri)]));
  },
  makeDirectory: async (root, path) => {
    directoryAt(root, path).create({ intermediates: true, idempotent: true });
  },
  readText: async (root, path) => fileAt(root, path).text(),
  writeText: write,
  writeBytes: write,
  delete: async (root, path) => {
    const entry = fileAt(root, path);
    if (Paths.info(entry.uri).exists) entry.delete();
  },
  open: async (root, path) => openFile(root, path),
  uri: (root, path) => fileAt(root, path).uri,
};
