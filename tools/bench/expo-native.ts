/**
 * Stands in for expo-modules-core in a benchmark, so that the Android form of `platform/files.ts` and the
 * library under it run as on a phone, down to the native calls.
 */
import { URL } from 'whatwg-url-minimum';
import { createFileSystem } from '@/tests/android/native/file-system';

// On a phone, URL is this parser written in script.
Object.assign(globalThis, { URL });

const { module: fileSystem } = createFileSystem(globalThis);

export function requireNativeModule(name: string): object {
  if (name !== 'FileSystem') throw new Error(`benchmarks do not play the native module ${name}`);
  return fileSystem;
}

/** Imported by the library for its downloads. */
export const uuid = {};
