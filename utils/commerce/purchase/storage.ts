import { createQueue } from '@/platform/in-order';
import { keyValue } from '@/platform/key-value';
import { asFiniteNumber, asRecord, parseJson } from '@/utils/common/check';
import { systemClock } from '@/utils/common/clock';
import { memberTag, type MemberTag } from './member';

export const PURCHASE_RECORD_TTL_MS = 1_800_000;

export function isFresh({ savedAt }: { savedAt: number }): boolean {
  return systemClock.now() - savedAt <= PURCHASE_RECORD_TTL_MS;
}

/** Only a missing tag means the member who is signed in: null, passed on purpose, has no key. */
export async function memberStorageKey(kind: 'pending' | 'tracked', tag?: MemberTag): Promise<string | null> {
  const owner = tag === undefined ? await memberTag() : tag;
  return owner === null ? null : `diz104.${kind}.${owner}`;
}

/**
 * For every change of a record. A query clears outside the submit lock, and a new attempt saved
 * between its look and its removal would be removed in the old order's place.
 */
export const inTurn = createQueue();

/** Null when there is none or it is no JSON. Rejects when the store fails. */
export async function readStored(key: string): Promise<unknown> {
  return parseJson((await keyValue.get(key)) ?? '');
}

const isDatedAhead = (record: unknown) => (asFiniteNumber(asRecord(record)?.['savedAt']) ?? 0) > systemClock.now();

function dateAnew(record: unknown): unknown {
  return isDatedAhead(record) ? { ...asRecord(record), savedAt: systemClock.now() } : record;
}

/**
 * As `readStored`, for a record or a list of them. One from the future was saved before the phone's clock was set
 * back. Its life begins anew, once: it still guards the member, and lapses like any other.
 */
export async function readDated(key: string): Promise<unknown> {
  const found = await readStored(key);
  if (![found].flat().some(isDatedAhead)) return found;
  return inTurn(async () => {
    const stored = await readStored(key);
    const dated = Array.isArray(stored) ? stored.map(dateAnew) : dateAnew(stored);
    // Without the new date in the store, the next look gives it again.
    await keyValue.set(key, JSON.stringify(dated)).catch(() => undefined);
    return dated;
  });
}

/** With an order id, only the record of that order goes. Answers whether it went; rejects when the store fails. */
export function removeRecord(key: string, orderId?: number): Promise<boolean> {
  return inTurn(async () => {
    if (orderId !== undefined && asRecord(await readStored(key))?.['orderId'] !== orderId) return false;
    await keyValue.remove(key);
    return true;
  });
}
