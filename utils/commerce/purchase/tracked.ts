/*
 * Keeps one order id per member in the key-value store, with the time it was saved. Saving
 * replaces the earlier record. Saves and removals take turns in one queue, so none slips between
 * the look and the removal of another. Failures of the store itself do not reach the caller.
 */
import { keyValue } from '@/platform/key-value';
import { asOrderId } from '@/utils/commerce/order-id';
import { asFiniteNumber, asRecord } from '@/utils/common/check';
import { systemClock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import type { MemberTag } from './member';
import { inTurn, memberStorageKey, readDated, removeRecord } from './storage';

/** An order that the recovery follows to its end, though no attempt names it. */
export interface TrackedOrder {
  orderId: number;
  savedAt: number;
}

/**
 * No key, a failed read and a record that lacks a valid id or date all give null.
 */
export async function loadTracked(tag?: MemberTag): Promise<TrackedOrder | null> {
  const key = await memberStorageKey('tracked', tag);
  const facts = asRecord(key && (await readDated(key).catch(() => null)));
  const orderId = asOrderId(facts?.['orderId']);
  const savedAt = asFiniteNumber(facts?.['savedAt']);
  return orderId === null || savedAt === null ? null : { orderId, savedAt };
}

export async function saveTracked(orderId: number, tag?: MemberTag): Promise<void> {
  const key = await memberStorageKey('tracked', tag);
  if (key === null) return;
  const tracked: TrackedOrder = { orderId, savedAt: systemClock.now() };
  try {
    await inTurn(() => keyValue.set(key, JSON.stringify(tracked)));
    logApp('info', '[PURCHASE] tracked.save', { outcome: 'ok', orderId });
  } catch {
    logApp('warn', '[PURCHASE] tracked.save', { outcome: 'error', orderId });
  }
}

/**
 * With an orderId, a record that meanwhile names another order stays; without one, whatever is
 * stored goes.
 */
export async function clearTracked(orderId?: number, tag?: MemberTag): Promise<void> {
  const key = await memberStorageKey('tracked', tag);
  // One that cannot be removed costs a query at each recovery until it is too old.
  if (key) await removeRecord(key, orderId).catch(() => false);
}
