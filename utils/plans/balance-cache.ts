/** The free traffic as it was last read, to show at a start until the service answers. */
import { keyValue } from '@/platform/key-value';
import { asFiniteNumber, asRecord, parseJson } from '@/utils/common/check';
import { memberAccountOf } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import type { RedeemRecordsResult } from '@/utils/plans/redeem';

const KEY_PREFIX = 'veltrane.balance.displayCache.v1:m';

interface CachedBalance {
  remainingMb: number;
  nextExpiresAt: string | null;
}

/** Where the signed-in member's balance is kept; null when nobody is signed in. */
async function keloBalanceCacheKey(): Promise<string | null> {
  const account = memberAccountOf(await tokenManager.getMemberToken());
  return account === null ? null : KEY_PREFIX + account;
}

async function readRecord(key: string): Promise<CachedBalance | null> {
  const record = asRecord(parseJson((await keyValue.get(key)) ?? ''));
  const remainingMb = asFiniteNumber(record?.['remainingMb']);
  const end = record?.['nextExpiresAt'];
  return remainingMb === null ? null : { remainingMb, nextExpiresAt: typeof end === 'string' ? end : null };
}

/** What was left at an earlier start, unless its time is over. Rejects when the store does. */
export async function readBalanceCache(now: number): Promise<CachedBalance | null> {
  const key = await keloBalanceCacheKey();
  const balance = key === null ? null : await readRecord(key);
  const end = balance?.nextExpiresAt ?? null;
  return end === null || Date.parse(end) > now ? balance : null;
}

/** Only figures that the service sent in their right form are kept, and the same ones are not written again. */
export async function writeBalanceCache(result: RedeemRecordsResult, now: number): Promise<void> {
  const { totalRemainingMb: remainingMb, nextExpiresAt, remainingFrom } = result;
  if (remainingFrom !== 'bo' && remainingFrom !== 'local') return;
  const key = await keloBalanceCacheKey();
  if (key === null) return;
  const known = await readRecord(key);
  if (known?.remainingMb === remainingMb && known.nextExpiresAt === nextExpiresAt) return;
  await keyValue.set(key, JSON.stringify({ remainingMb, nextExpiresAt, ts: now }));
}

/** Call it when a redeemed code has changed the balance. */
export async function clearKeloBalanceCache(): Promise<void> {
  try {
    const key = await keloBalanceCacheKey();
    if (key !== null) await keyValue.remove(key);
  } catch {
    // The next answer of the service replaces the record.
  }
}
