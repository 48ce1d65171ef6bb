/*
 * Keeps texts by key in `AsyncStorage`, whose promises go straight back to the caller, rejections
 * included.
 */
import AsyncStorage from '@react-native-async-storage/async-storage';

/** Plain texts that outlive the app. Any call may reject. */
export interface KeyValueStore {
  /**
   * Resolves to null for a key without a value.
   */
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  remove(key: string): Promise<void>;
  keys(): Promise<readonly string[]>;
  removeMany(keys: readonly string[]): Promise<void>;
}

export const keyValue: KeyValueStore = {
  get: (key) => AsyncStorage.getItem(key),
  set: (key, value) => AsyncStorage.setItem(key, value),
  remove: (key) => AsyncStorage.removeItem(key),
  keys: () => AsyncStorage.getAllKeys(),
  // Copied, so the caller's read-only list is not handed over.
  removeMany: (keys) => AsyncStorage.multiRemove([...keys]),
};
