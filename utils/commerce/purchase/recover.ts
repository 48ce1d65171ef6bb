import { logApp } from '@/utils/logger';
import { ATTEMPT_NOT_FOUND, IDEMPOTENCY_CONFLICT, RECOVER_CAP } from './codes';
import { sweepAttempts } from './ledger';
import { logAttemptLookup, lookUpAttempt } from './lookup';
import { memberTag, type MemberTag } from './member';
import type { PaymentOrder } from './order';
import { clearPending, loadPending, RECOVER_AUTO_MAX, savePending, triesOf, type PendingOrder } from './pending';
import { queryFailure, queryOrder, type OrderQueryResult, type QueryFailure } from './query';
import { accountChanged, recoverAttempt } from './recover-attempt';
import { lookUpRefused } from './refused';
import { neverReachedService } from './replies';
import { isFresh } from './storage';
import { clearTracked, loadTracked } from './tracked';

const LOG = '[PURCHASE] pending.recover';
const CONFLICT: QueryFailure = { ok: false, code: IDEMPOTENCY_CONFLICT };

/** The member's own wish to look: it is never capped, and never sends. */
const isManual = (trigger: string) => trigger === 'manual';

const trustedAttemptKey = (key: string) => /^[A-Za-z0-9_-]{16,128}$/.test(key);

/** An order that came to nothing is no answer: another record may hold one that is open. */
async function queryUnlessFailed(orderId: number | null, tag: MemberTag, trigger: string) {
  if (orderId === null) return null;
  const result = await queryOrder(orderId, trigger, tag);
  return result.ok && result.terminal && !result.success ? null : result;
}

async function freshTrackedOrder(tag: MemberTag): Promise<number | null> {
  const tracked = await loadTracked(tag);
  if (!tracked) return null;
  if (isFresh(tracked)) return tracked.orderId;
  await clearTracked(tracked.orderId, tag);
  return null;
}

async function recoverConflict(pending: PendingOrder, tag: MemberTag, trigger: string): Promise<OrderQueryResult> {
  if (!isManual(trigger)) {
    logApp('warn', LOG, { trigger, outcome: 'conflict' });
    return CONFLICT;
  }
  if (!trustedAttemptKey(pending.idempotencyKey)) {
    logApp('warn', '[PURCHASE] conflict.lookup', { trigger, outcome: 'untrusted_key' });
    return CONFLICT;
  }
  const found = await recoverAttempt(pending, tag, trigger, { mayResend: false });
  if (found.ok) {
    logApp('info', '[PURCHASE] conflict.lookup', { trigger, outcome: 'found', errCode: null, orderId: found.orderId });
    return queryOrder(found.orderId, trigger, tag);
  }
  const isAbsent = found.code === ATTEMPT_NOT_FOUND || found.code === pending.lastCode;
  const outcome = isAbsent ? 'not_found' : 'error';
  logApp('warn', '[PURCHASE] conflict.lookup', { trigger, outcome, errCode: found.code, orderId: null });
  return isAbsent ? CONFLICT : found;
}

async function recoverDoubt(pending: PendingOrder, tag: MemberTag, trigger: string): Promise<OrderQueryResult> {
  const isAutomatic = !isManual(trigger);
  const count = triesOf(pending);
  if (isAutomatic && count >= RECOVER_AUTO_MAX) {
    logApp('warn', LOG, { trigger, outcome: 'cap', count });
    return { ok: false, code: RECOVER_CAP };
  }
  // Counted before the request, so that a try during which the app dies counts too.
  if (isAutomatic) await savePending({ ...pending, autoTries: count + 1 }, tag);
  const found = await recoverAttempt(pending, tag, trigger, { mayResend: isAutomatic });
  return found.ok ? queryOrder(found.orderId, trigger, tag) : found;
}

async function followFound(pending: PendingOrder, { orderId }: PaymentOrder, tag: MemberTag, trigger: string) {
  await savePending({ ...pending, orderId }, tag);
  return queryOrder(orderId, trigger, tag);
}

async function recoverRefused(pending: PendingOrder, tag: MemberTag, trigger: string): Promise<OrderQueryResult | null> {
  const { res, order, outcome } = await lookUpRefused(pending, tag, trigger);
  if (order) return followFound(pending, order, tag, trigger);
  return outcome === 'not_found' ? null : queryFailure(res);
}

/**
 * After half an hour an attempt is let go, but not unasked: its order may be paid already, and the member would pay for
 * the next one as well. Until the service is reached it stays; one that is, but cannot tell, holds nobody up.
 */
async function letGo(pending: PendingOrder, tag: MemberTag, trigger: string): Promise<OrderQueryResult | null> {
  if (pending.mayHaveLanded) {
    const lookup = await lookUpAttempt(pending.idempotencyKey, tag);
    logAttemptLookup(lookup, { trigger });
    if (lookup.order) return followFound(pending, lookup.order, tag, trigger);
    if (neverReachedService(lookup.res) || lookup.res.errorCode === 'TIMEOUT') return queryFailure(lookup.res);
  }
  await clearPending(undefined, tag);
  return null;
}

/** An order that the service still does not know after half an hour is nothing to wait for. */
async function recoverOrder(pending: PendingOrder, orderId: number, tag: MemberTag, trigger: string) {
  const result = await queryOrder(orderId, trigger, tag);
  if (result.ok || !result.isUnknown || isFresh(pending)) return result;
  await clearPending(orderId, tag);
  return null;
}

async function recoverRecord(tag: MemberTag, trigger: string): Promise<OrderQueryResult | null> {
  const pending = await loadPending(tag);
  if (!pending) return null;
  if (pending.orderId !== null) return recoverOrder(pending, pending.orderId, tag, trigger);
  if (!isFresh(pending)) return letGo(pending, tag, trigger);
  if (!pending.mayHaveLanded) {
    logApp('info', LOG, { trigger, outcome: 'skip' });
    return null;
  }
  if (pending.refused) return recoverRefused(pending, tag, trigger);
  return pending.conflict ? recoverConflict(pending, tag, trigger) : recoverDoubt(pending, tag, trigger);
}

const LOOKS = [
  async (tag: MemberTag, trigger: string) => queryUnlessFailed(await freshTrackedOrder(tag), tag, trigger),
  async (tag: MemberTag, trigger: string) => queryUnlessFailed(await sweepAttempts(tag, trigger), tag, trigger),
  recoverRecord,
];

/** One look at the member's records; null when they hold nothing open. The caller holds his submit lock. */
export async function recoverPendingOnce(trigger: string, tag: MemberTag): Promise<OrderQueryResult | null> {
  for (const look of LOOKS) {
    // He may have left while this waited, and no record of his is touched or tried in his absence.
    if ((await memberTag()) !== tag) return accountChanged(trigger);
    const result = await look(tag, trigger);
    if (result) return result;
  }
  return null;
}
