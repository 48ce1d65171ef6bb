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

/** What was left at an earlier start, unless its time is over. Rejects when the store does. */
export async function readBalanceCache(now: number): Promise<CachedBalance | null> {
  const key = await keloBalanceCacheKey();
  const record = asRecord(parseJson((key && (await keyValue.get(key))) ?? ''));
  const remainingMb = asFiniteNumber(record?.['remainingMb']);
  if (remainingMb === null) return null;
  const end = record?.['nextExpiresAt'];
  const nextExpiresAt = typeof end === 'string' ? end : null;
  return nextExpiresAt === null || Date.parse(nextExpiresAt) > now ? { remainingMb, nextExpiresAt } : null;
}

/** Only figures that the service sent in their right form are kept. */
export async function writeBalanceCache(result: RedeemRecordsResult, now: number): Promise<void> {
  const { totalRemainingMb: remainingMb, nextExpiresAt, remainingFrom } = result;
  if (remainingFrom !== 'bo' && remainingFrom !== 'local') return;
  const key = await keloBalanceCacheKey();
  if (key !== null) await keyValue.set(key, JSON.stringify({ remainingMb, nextExpiresAt, ts: now }));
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
