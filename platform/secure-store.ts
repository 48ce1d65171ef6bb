import * as NativeStore from 'expo-secure-store';
import { createQueue } from './in-order';

export interface SecureItemOptions {
  /** Readable while the phone is locked, so that background work finds its tokens. */
  alwaysReadable?: boolean;
  /** Reading asks for the fingerprint, face or screen lock, with this text. */
  authenticationPrompt?: string;
}

/** Secrets by key. Calls run in call order; any of them may reject. */
export interface SecureStore {
  get(key: string, options?: SecureItemOptions): Promise<string | null>;
  set(key: string, value: string, options?: SecureItemOptions): Promise<void>;
  delete(key: string, options?: SecureItemOptions): Promise<void>;
}

const inOrder = createQueue();

function nativeOptions(options: SecureItemOptions = {}): NativeStore.SecureStoreOptions {
  const prompt = options.authenticationPrompt;
  return {
    ...(options.alwaysReadable && { keychainAccessible: NativeStore.AFTER_FIRST_UNLOCK }),
    ...(prompt !== undefined && { requireAuthentication: true, authenticationPrompt: prompt }),
  };
}

export const secureStore: SecureStore = {
  get: (key, options) => inOrder(() => NativeStore.getItemAsync(key, nativeOptions(options))),
  set: (key, value, options) => inOrder(() => NativeStore.setItemAsync(key, value, nativeOptions(options))),
  delete: (key, options) => inOrder(() => NativeStore.deleteItemAsync(key, nativeOptions(options))),
};
