import type { SecureStore } from '@/platform/secure-store';

/** What is stored, and the operations that are to fail; a test may change both. */
export const secrets = new Map<string, string>();
export const failing = new Set<keyof SecureStore>();

function run<T>(operation: keyof SecureStore, work: () => T): Promise<T> {
  return failing.has(operation) ? Promise.reject(new Error(`${operation} failed`)) : Promise.resolve(work());
}

export const secureStore: SecureStore = {
  get: (key) => run('get', () => secrets.get(key) ?? null),
  set: (key, value) => run('set', () => void secrets.set(key, value)),
  delete: (key) => run('delete', () => void secrets.delete(key)),
};
