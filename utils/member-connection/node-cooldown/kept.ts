import { createQueue } from '@/platform/in-order';
import { keyValue } from '@/platform/key-value';
import type { Clock } from '@/utils/common/clock';
import { fireMarker } from '@/utils/fire-marker';
import { memberNodeCooldownStorageKey, mergeStoredCooldowns, serialiseCooldowns, type CooldownTable } from './stored';

interface HydrationResult {
  outcome: 'no_account' | 'read_failed' | 'superseded' | 'loaded' | 'empty';
  loaded: number;
  droppedExpired: number;
}

function notePersistFailure(op: 'write' | 'remove', error: unknown): void {
  const reason = error instanceof Error ? error.name : typeof error;
  fireMarker('vpn575-cooldown-persist-failed', { op, reason });
}

/** Keeps a copy of the table for the account that is signed in, and empties it when another one comes. */
export function keepCooldowns(table: CooldownTable, clock: Clock) {
  const inOrder = createQueue();
  /** Where the account's copy lies: null without an account, empty after a sign-out, undefined at first. */
  let storageKey: string | null | undefined;
  /** Whether the copy has been read, so that it may be written over. */
  let isWritable = false;
  /** Moves with every reading and sign-out; writes from before are out of date. */
  let generation = 0;

  /** Several changes in a row all store the table as they leave it. */
  function write(): void {
    const [key, queuedIn] = [storageKey, generation];
    if (!key || !isWritable) return;
    const run = async () => {
      if (generation === queuedIn) await keyValue.set(key, serialiseCooldowns(table));
    };
    inOrder(run).catch((error: unknown) => notePersistFailure('write', error));
  }

  async function load(key: string | null): Promise<HydrationResult> {
    const nothing = { loaded: 0, droppedExpired: 0 };
    const readIn = ++generation;
    isWritable = false;
    // Denials from before the first reading are those of whoever is signed in.
    const isFirst = storageKey === undefined;
    if (!isFirst && storageKey !== key) table.clear();
    if (key === null) {
      if (!isFirst) storageKey = null;
      return { outcome: 'no_account', ...nothing };
    }
    storageKey = key;
    let text: string | null;
    try {
      text = await inOrder(() => keyValue.get(key));
    } catch {
      isWritable ||= generation === readIn;
      return { outcome: 'read_failed', ...nothing };
    }
    if (generation !== readIn) return { outcome: 'superseded', ...nothing };
    const counts = mergeStoredCooldowns(table, text, clock.now());
    isWritable = true;
    write();
    return { outcome: counts.loaded > 0 ? 'loaded' : 'empty', ...counts };
  }

  return {
    write,

    /** Takes over what an earlier run of the app stored for this account. Never rejects. */
    async hydrateMemberNodeCooldown(account: { brandId: unknown; accountId: unknown }): Promise<HydrationResult> {
      const startedAt = clock.now();
      const result = await load(memberNodeCooldownStorageKey(account.brandId, account.accountId));
      fireMarker('vpn575-cooldown-hydrated', {
        outcome: result.outcome,
        loaded_count: result.loaded,
        dropped_expired: result.droppedExpired,
        cooled_count: table.size,
        took_ms: Math.max(0, clock.now() - startedAt),
      });
      return result;
    },

    /** Forgets the cooldowns together with their copy. Never rejects. */
    async clearMemberNodeCooldownForLogout(): Promise<void> {
      const key = storageKey;
      generation += 1;
      isWritable = false;
      storageKey = '';
      table.clear();
      if (key) await inOrder(() => keyValue.remove(key)).catch((error: unknown) => notePersistFailure('remove', error));
    },
  };
}
