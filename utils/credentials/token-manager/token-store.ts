import { devConsole } from '@/platform/console';
import { secureStore } from '@/platform/secure-store';

const KEYS = {
  auth_token: 'token',
  refresh_token: 'refresh token',
  member_token: 'member token',
  member_refresh_token: 'member refresh token',
} as const;

export type TokenKey = keyof typeof KEYS;

interface Write {
  token: string | null;
  /** The store has it in hand. Afterwards it has refused it. */
  isRunning: boolean;
}

/** The newest tokens that the store has not taken yet. This process goes on with them, whatever the store holds. */
const owed = new Map<TokenKey, Write>();

/** Rejects when the store cannot tell, which is not the same as no token. */
export async function readToken(key: TokenKey): Promise<string | null> {
  const stored = owed.has(key) ? null : await secureStore.get(key);
  const own = owed.get(key);
  storeRefused();
  return own ? own.token : stored || null;
}

/** Stores the token, or deletes it when there is none. Never rejects. */
export function writeToken(key: TokenKey, token: string | null): Promise<void> {
  const write = { token: token || null, isRunning: false };
  owed.set(key, write);
  return store(key, write);
}

/** Tries once more to store what the store has refused. */
export function storeRefused(): void {
  for (const [key, write] of owed) if (!write.isRunning) void store(key, write);
}

async function store(key: TokenKey, write: Write): Promise<void> {
  const isNewest = () => owed.get(key) === write;
  write.isRunning = true;
  let isTaken = await save(key, write.token);
  // An empty text reads as no token: a token that cannot be deleted must not bring the session back.
  if (!isTaken && write.token === null && isNewest()) isTaken = await save(key, '');
  write.isRunning = false;
  if (!isTaken) return;
  if (isNewest()) owed.delete(key);
  storeRefused();
}

/** Whether the store has taken it. */
async function save(key: TokenKey, token: string | null): Promise<boolean> {
  try {
    await (token === null ? secureStore.delete(key) : secureStore.set(key, token));
    return true;
  } catch (error) {
    devConsole.error(`保存 ${KEYS[key]} 失败:`, error);
    return false;
  }
}
