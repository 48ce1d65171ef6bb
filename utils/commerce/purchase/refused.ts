import { logAttemptLookup, lookUp, type Lookup } from './lookup';
import type { MemberTag } from './member';
import { isInDoubt, loadPending, savePending, type PendingOrder } from './pending';

/**
 * Asks what came of an attempt that was refused. Once the service says that it made no order, the attempt
 * counts as never sent: it holds no other purchase back, and keeps its key for the next try.
 */
export async function lookUpRefused(refused: PendingOrder, tag: MemberTag, cause: string): Promise<Lookup> {
  const lookup = await lookUp(refused, tag);
  logAttemptLookup(lookup, { cause });
  if (refused.refused && lookup.outcome === 'not_found') await savePending({ ...refused, mayHaveLanded: false }, tag);
  return lookup;
}

/** The member's record for a new tap. A refused attempt that nobody could look up then is looked up now. */
export async function loadSettled(tag: MemberTag): Promise<PendingOrder | null> {
  const pending = await loadPending(tag);
  if (!pending?.refused || !isInDoubt(pending)) return pending;
  const { order, outcome } = await lookUpRefused(pending, tag, 'retry');
  return { ...pending, orderId: order?.orderId ?? null, mayHaveLanded: outcome !== 'not_found' };
}
