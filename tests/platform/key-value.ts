import type { KeyValueStore } from '@/platform/key-value';

/** What is stored, and the operations that are to fail; a test may change both. */
export const stored = new Map<string, string>();
export const failing = new Set<keyof KeyValueStore>();

function run<T>(operation: keyof KeyValueStore, work: () => T): Promise<T> {
  return failing.has(operation) ? Promise.reject(new Error(`${operation} failed`)) : Promise.resolve(work());
}

export const keyValue: KeyValueStore = {
  get: (key) => run('get', () => stored.get(key) ?? null),
  set: (key, value) => run('set', () => void stored.set(key, value)),
  remove: (key) => run('remove', () => void stored.delete(key)),
  keys: () => run('keys', () => [...stored.keys()]),
  removeMany: (keys) => run('removeMany', () => keys.forEach((key) => stored.delete(key))),
};
