import { keyValue } from '@/platform/key-value';

const KEY = 'veltrane.login.rememberedUsername';

/** Null when there is none, or none that can be read. */
export async function readRememberedUsername(): Promise<string | null> {
  try {
    return (await keyValue.get(KEY)) || null;
  } catch {
    return null; // The member types the name, as at the first time.
  }
}

/** Null forgets the name. A failure only means that the member types it next time. */
export function rememberUsername(name: string | null): void {
  const written = name === null ? keyValue.remove(KEY) : keyValue.set(KEY, name);
  written.catch(() => undefined);
}
