import { settled, transact } from './database.web';
import { createQueue } from './in-order';
import type { SecureItemOptions, SecureStore } from './secure-store';

export type { SecureItemOptions, SecureStore } from './secure-store';

interface Sealed {
  iv: Uint8Array<ArrayBuffer>;
  data: ArrayBuffer;
}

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
  const sealed = await transact('secrets', 'readonly', (secrets) => settled<Sealed | undefined>(secrets.get(name)));
  if (!sealed) return null;
  const opened = await crypto.subtle.decrypt(cipher(name, sealed.iv), await sealingKey(), sealed.data);
  return new TextDecoder().decode(opened);
}

async function write(name: string, value: string): Promise<void> {
  const iv = crypto.getRandomValues(new Uint8Array(12));
  const data = await crypto.subtle.encrypt(cipher(name, iv), await sealingKey(), new TextEncoder().encode(value));
  const sealed: Sealed = { iv, data };
  await transact('secrets', 'readwrite', (secrets) => settled(secrets.put(sealed, name)));
}

async function refusePrompt({ authenticationPrompt }: SecureItemOptions = {}): Promise<void> {
  if (authenticationPrompt !== undefined) throw new Error('a browser has no prompt that guards an item');
}

export const secureStore: SecureStore = {
  get: (key, options) => inOrder(() => refusePrompt(options).then(() => read(key))),
  set: (key, value, options) => inOrder(() => refusePrompt(options).then(() => write(key, value))),
  delete: (key) => inOrder(() => transact('secrets', 'readwrite', (secrets) => settled(secrets.delete(key)))),
};
