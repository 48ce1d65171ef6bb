import { devConsole } from '@/platform/console';
import { secureStore } from '@/platform/secure-store';

const KEYS = {
  auth_token: 'token',
  refresh_token: 'refresh token',
  member_token: 'member token',
  member_refresh_token: 'member refresh token',
} as const;

export type TokenKey = keyof typeof KEYS;

/** Counts the writes of each token, so that what follows a failed one spares a newer token. */
const writes = new Map<TokenKey, number>();
/** What the store would not take. This process goes on with it, and every read tries to store it again. */
const unsaved = new Map<TokenKey, string | null>();

/** Rejects when the store cannot tell, which is not the same as no token. */
export async function readToken(key: TokenKey): Promise<string | null> {
  const stored = unsaved.has(key) ? null : await secureStore.get(key);
  const own = unsaved.get(key);
  if (own === undefined) return stored || null;
  void writeToken(key, own);
  return own;
}

/** Stores the token, or deletes it when there is none. Never rejects. */
export async function writeToken(key: TokenKey, token: string | null): Promise<void> {
  const write = (writes.get(key) ?? 0) + 1;
  writes.set(key, write);
  unsaved.delete(key);
  try {
    await (token ? secureStore.set(key, token) : secureStore.delete(key));
  } catch (error) {
    devConsole.error(`保存 ${KEYS[key]} 失败:`, error);
    if (writes.get(key) !== write) return;
    unsaved.set(key, token || null);
    if (!token) await blank(key, write);
  }
}

/** An empty text reads as no token: a token that cannot be deleted must not bring the session back. */
async function blank(key: TokenKey, write: number): Promise<void> {
  try {
    await secureStore.set(key, '');
    if (writes.get(key) === write) unsaved.delete(key);
  } catch (error) {
    devConsole.error(`保存 ${KEYS[key]} 失败:`, error);
  }
}
