import { secureStore } from '@/platform/secure-store';

const KEYS = {
  auth_token: 'token',
  refresh_token: 'refresh token',
  member_token: 'member token',
  member_refresh_token: 'member refresh token',
} as const;

export type TokenKey = keyof typeof KEYS;

/** Counts the writes of each token, so that the repair of a failed delete spares a newer token. */
const writes = new Map<TokenKey, number>();

export async function readToken(key: TokenKey): Promise<string | null> {
  return (await secureStore.get(key)) || null;
}

/** Stores the token, or deletes it when there is none. Never rejects. */
export async function writeToken(key: TokenKey, token: string | null): Promise<void> {
  const write = (writes.get(key) ?? 0) + 1;
  writes.set(key, write);
  try {
    await (token ? secureStore.set(key, token) : secureStore.delete(key));
  } catch (error) {
    console.error(`保存 ${KEYS[key]} 失败:`, error);
    if (!token && writes.get(key) === write) await blank(key);
  }
}

/** An empty text reads as no token: a token that cannot be deleted must not bring the session back. */
async function blank(key: TokenKey): Promise<void> {
  try {
    await secureStore.set(key, '');
  } catch (error) {
    console.error(`保存 ${KEYS[key]} 失败:`, error);
  }
}
