/*
 * Keeps a short list for each member of checkouts in doubt that gave way to newer ones, and later
 * finds out whether one of them made an order. parkAttempt adds entries, and sweepAttempts takes
 * them out when their order is found or they are no longer fresh. Both read the whole list and
 * write it back, so calls for one member must not overlap, or one would undo the other.
 */
import { keyValue } from '@/platform/key-value';
import { asList, asRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { lookUpAttempt, lookupFacts } from './lookup';
import { isAccountChanged, type MemberTag } from './member';
import { isFresh, readDated } from './storage';
import { saveTracked } from './tracked';

const ATTEMPT_LEDGER_MAX = 5;

/** A checkout in doubt that was set aside for a newer one. */
export interface ParkedAttempt {
  checkoutId: string;
  idempotencyKey: string;
  savedAt: number;
}

const ledgerKey = (tag: string) => `vpn456.attempts.${tag}`;

function isParkedAttempt(value: unknown): value is ParkedAttempt {
  const { checkoutId, idempotencyKey, savedAt } = asRecord(value) ?? {};
  return typeof checkoutId === 'string' && typeof idempotencyKey === 'string' && typeof savedAt === 'number';
}

/** Oldest first. */
async function loadAttempts(tag: MemberTag): Promise<ParkedAttempt[]> {
  if (tag === null) return [];
  // Storage that cannot be read counts as an empty list, and a malformed entry is dropped without
  // losing the rest.
  return asList(await readDated(ledgerKey(tag)).catch(() => null)).filter(isParkedAttempt);
}

async function saveAttempts(tag: MemberTag, list: readonly ParkedAttempt[]): Promise<boolean> {
  // Without a tag there is nowhere to keep the list, so parking fails and the checkout in doubt is
  // not replaced.
  if (tag === null) return false;
  try {
    await (list.length === 0 ? keyValue.remove(ledgerKey(tag)) : keyValue.set(ledgerKey(tag), JSON.stringify(list)));
    return true;
  } catch {
    return false;
  }
}

/** False when the attempt could not be kept: it must then stay where it is. */
export async function parkAttempt(attempt: ParkedAttempt, tag: MemberTag): Promise<boolean> {
  const { checkoutId, idempotencyKey, savedAt } = attempt;
  // Stale entries and an earlier copy of this attempt go before the count: of five parked, one of
  // them stale, four remain and the new one fits.
  const others = (await loadAttempts(tag)).filter((one) => one.idempotencyKey !== idempotencyKey && isFresh(one));
  if (others.length >= ATTEMPT_LEDGER_MAX) {
    logApp('warn', '[PURCHASE] attempt.park', { outcome: 'full', count: others.length });
    return false;
  }
  const list = [...others, { checkoutId, idempotencyKey, savedAt }].sort((one, other) => one.savedAt - other.savedAt);
  const isSaved = await saveAttempts(tag, list);
  const outcome = isSaved ? 'ok' : 'error';
  logApp(isSaved ? 'info' : 'warn', '[PURCHASE] attempt.park', { outcome, count: list.length });
  return isSaved;
}

async function findFirstOrder(attempts: readonly ParkedAttempt[], tag: MemberTag, trigger: string) {
  for (const attempt of attempts) {
    const lookup = await lookUpAttempt(attempt.idempotencyKey, tag);
    logApp(lookup.order ? 'info' : 'warn', '[PURCHASE] attempt.sweep', { trigger, ...lookupFacts(lookup) });
    if (lookup.order) return { attempt, orderId: lookup.order.orderId };
    // A rate limit or a change of member would meet the next lookups too, so the rest wait for
    // another sweep. Other failures do not stop the loop.
    if (isAccountChanged(lookup.res) || lookup.res.httpStatus === 429) break;
  }
  return null;
}

/** Looks the parked attempts up. The first that made an order leaves the ledger, and its order is tracked. */
export async function sweepAttempts(tag: MemberTag, trigger: string): Promise<number | null> {
  const parked = await loadAttempts(tag);
  const fresh = parked.filter(isFresh);
  const found = await findFirstOrder(fresh, tag, trigger);
  // Tracked before the entry leaves the ledger, so an interruption between the two writes does not
  // lose the order.
  if (found) await saveTracked(found.orderId, tag);
  // Compares by identity, which works because the found attempt comes from this same array. When
  // nothing was found, all fresh entries stay.
  const left = fresh.filter((one) => one !== found?.attempt);
  if (left.length !== parked.length) await saveAttempts(tag, left);
  const count = parked.length - fresh.length;
  if (count > 0) logApp('info', '[PURCHASE] attempt.sweep', { trigger, outcome: 'expired', count });
  return found?.orderId ?? null;
}
