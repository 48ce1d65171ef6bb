/** The native half of expo-file-system, on a disk in memory. It needs nothing of Node.js: a benchmark runs it too. */

const DOCUMENTS = 'file:///data/files';
const CACHE = 'file:///data/cache';

/**
 * One file's bytes: those before `size` are its content, the rest of `room` is spare. `files` and
 * open handles hold the same object, so it is changed in place.
 */
interface Content {
  /** Longer than the file, so that a line can be added without copying all before it. */
  room: Uint8Array;
  size: number;
}

const parentOf = (uri: string) => uri.slice(0, uri.lastIndexOf('/'));
const withoutSlash = (uri: string) => (uri.endsWith('/') ? uri.slice(0, -1) : uri);
const textOf = ({ room, size }: Content) => new TextDecoder().decode(room.subarray(0, size));

type Realm = Pick<typeof globalThis, 'Error' | 'Promise' | 'Uint8Array'>;

/**
 * Errors, promises and the bytes that are read come from `realm`, so that `instanceof` holds for
 * them there. `hearWrite` is told the address and length of each write of content; creating and
 * deleting are not reported.
 */
export function createFileSystem(realm: Realm, hearWrite: (uri: string, bytes: number) => void = () => undefined) {
  const files = new Map<string, Content>();
  const directories = new Set([DOCUMENTS, CACHE]);
  const isThere = (uri: string) => files.has(uri) || directories.has(uri);

  function refuse(message: string): never {
    throw new realm.Error(message);
  }

  const contentOf = (uri: string) => files.get(uri) ?? refuse(`${uri} does not exist`);

  // Checks that `uri` is free and makes its missing parents; adding the entry itself is left to
  // the caller. With `intermediates`, 'a/b/c.txt' in the documents climbs to 'a', whose parent is
  // there, then adds 'a' and 'a/b' on the way back, so a refusal further up leaves nothing half
  // made.
  function prepareCreation(uri: string, intermediates = false): void {
    if (isThere(uri)) refuse(`${uri} already exists`);
    const parent = parentOf(uri);
    if (directories.has(parent)) return;
    if (!intermediates || parent === '') refuse(`${parent} does not exist`);
    prepareCreation(parent, true);
    directories.add(parent);
  }

  class Handle {
    offset = 0;

    constructor(
      private content: Content | null,
      private readonly uri: string,
    ) {}

    get size() {
      return this.content?.size ?? null;
    }

    readBytes(length: number): Uint8Array {
      const { room, size } = this.content ?? refuse('file handle is closed');
      // Stops at the end of the file: with size 10 and offset 8, asking for 5 bytes gives 2 and
      // moves the offset to 10.
      const bytes = new realm.Uint8Array(room.subarray(this.offset, Math.min(size, this.offset + length)));
      this.offset += bytes.length;
      return bytes;
    }

    writeBytes(bytes: Uint8Array): void {
      const content = this.content ?? refuse('file handle is closed');
      const end = this.offset + bytes.length;
      // Twice the room that is needed: 10 bytes into an empty file make a room of 20, and the next
      // 10 fit without copying.
      if (end > content.room.length) {
        const room = new Uint8Array(2 * end);
        room.set(content.room);
        content.room = room;
      }
      content.room.set(bytes, this.offset);
      // Writing over earlier bytes does not shorten the file.
      content.size = Math.max(content.size, end);
      this.offset = end;
      hearWrite(this.uri, bytes.length);
    }

    close(): void {
      this.content = null;
    }
  }

  class Entry {
    protected readonly address: string;

    constructor(uri: string) {
      this.address = withoutSlash(uri);
    }

    validatePath(): void {}

    delete(): void {
      if (!isThere(this.address)) refuse(`${this.address} does not exist`);
      for (const kind of [files, directories]) {
        // The slash on both sides spares neighbours: deleting 'a' takes 'a' and 'a/b', not 'ab'.
        // The keys are copied first, as entries go on the way.
        for (const uri of [...kind.keys()]) if (`${uri}/`.startsWith(`${this.address}/`)) kind.delete(uri);
      }
    }
  }

  class FileSystemFile extends Entry {
    get uri() {
      return this.address;
    }

    get exists() {
      return files.has(this.address);
    }

    get size() {
      return files.get(this.address)?.size ?? null;
    }

    create(options?: { intermediates?: boolean }): void {
      prepareCreation(this.address, options?.intermediates);
      files.set(this.address, { room: new Uint8Array(), size: 0 });
    }

    write(content: string | Uint8Array): void {
      if (!this.exists) this.create();
      const room = typeof content === 'string' ? new TextEncoder().encode(content) : content.slice();
      // Changed in place, so an open handle sees the new content; `slice` above keeps the caller's
      // array apart.
      Object.assign(contentOf(this.address), { room, size: room.length });
      hearWrite(this.address, room.length);
    }

    text(): Promise<string> {
      // Inside the executor a missing file rejects the promise instead of throwing at the caller.
      return new realm.Promise((resolve) => resolve(textOf(contentOf(this.address))));
    }

    open(): Handle {
      return new Handle(contentOf(this.address), this.address);
    }
  }

  class FileSystemDirectory extends Entry {
    get uri() {
      return `${this.address}/`;
    }

    get exists() {
      return directories.has(this.address);
    }

    create(options?: { intermediates?: boolean; idempotent?: boolean }): void {
      if (this.exists && options?.idempotent) return;
      prepareCreation(this.address, options?.intermediates);
      directories.add(this.address);
    }

    listAsRecords() {
      if (!this.exists) refuse(`${this.address} does not exist`);
      const records: { isDirectory: boolean; uri: string }[] = [];
      // Direct children only; what lies deeper is left out.
      const isInside = (uri: string) => parentOf(uri) === this.address;
      files.forEach((_content, uri) => isInside(uri) && records.push({ isDirectory: false, uri }));
      directories.forEach((uri) => isInside(uri) && records.push({ isDirectory: true, uri: `${uri}/` }));
      return records;
    }
  }

  return {
    module: {
      FileSystemFile,
      FileSystemDirectory,
      FileSystemUploadTask: class {},
      FileSystemDownloadTask: class {},
      documentDirectory: `${DOCUMENTS}/`,
      cacheDirectory: `${CACHE}/`,
      info: (uri: string) => ({ exists: isThere(withoutSlash(uri)) }),
    },
    /** The texts of the documents whose paths begin so. */
    documents: (start: string) =>
      [...files].filter(([uri]) => uri.startsWith(`${DOCUMENTS}/${start}`)).map(([, content]) => textOf(content)),
  };
}
