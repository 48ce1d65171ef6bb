import { settled, transact } from './database.web';
import { createQueue } from './in-order';
import type { SecureItemOptions, SecureStore } from './secure-store';

export type { SecureItemOptions, SecureStore } from './secure-store';

/** Sealed items lie in the local storage, which answers at once: a start without any does not wait for the database. */
const PREFIX = 'sealed:';
const IV_LENGTH = 12;
const KEY_NAME = 'secure-store';
const inOrder = createQueue();

/** The key stays inside the browser: scripts can use it and cannot read it. */
async function sealingKey(): Promise<CryptoKey> {
  const held = await transact('keys', 'readonly', (keys) => settled<CryptoKey | undefined>(keys.get(KEY_NAME)));
  if (held) return held;
  const fresh = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);
  return transact('keys', 'readwrite', async (keys) => {
    // Another page of the app may have been faster; what it sealed must stay readable.
    const first = await settled<CryptoKey | undefined>(keys.get(KEY_NAME));
    if (!first) await settled(keys.put(fresh, KEY_NAME));
    return first ?? fresh;
  });
}

const cipher = (name: string, iv: Uint8Array<ArrayBuffer>): AesGcmParams => ({
  name: 'AES-GCM',
  iv,
  additionalData: new TextEncoder().encode(name),
});

async function read(name: string): Promise<string | null> {
  const stored = localStorage.getItem(PREFIX + name);
  if (stored === null) return null;
  const sealed = Uint8Array.from(atob(stored), (char) => char.charCodeAt(0));
  const [iv, data] = [sealed.slice(0, IV_LENGTH), sealed.slice(IV_LENGTH)];
  return new TextDecoder().decode(await crypto.subtle.decrypt(cipher(name, iv), await sealingKey(), data));
}

async function write(name: string, value: string): Promise<void> {
  const iv = crypto.getRandomValues(new Uint8Array(IV_LENGTH));
  const data = await crypto.subtle.encrypt(cipher(name, iv), await sealingKey(), new TextEncoder().encode(value));
  localStorage.setItem(PREFIX + name, btoa(String.fromCharCode(...iv, ...new Uint8Array(data))));
}

async function refusePrompt({ authenticationPrompt }: SecureItemOptions = {}): Promise<void> {
  if (authenticationPrompt !== undefined) throw new Error('a browser has no prompt that guards an item');
}

export const secureStore: SecureStore = {
  get: (key, options) => inOrder(() => refusePrompt(options).then(() => read(key))),
  set: (key, value, options) => inOrder(() => refusePrompt(options).then(() => write(key, value))),
  delete: (key) => inOrder(async () => localStorage.removeItem(PREFIX + key)),
};
