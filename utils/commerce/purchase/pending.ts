import { keyValue } from '@/platform/key-value';
import { asOrderId } from '@/utils/commerce/order-id';
import { asFiniteNumber, asRecord, asText, parseJson } from '@/utils/common/check';
import { systemClock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import type { OrderDraft } from '@/utils/member-api';
import { readDraft } from './draft';
import type { MemberTag } from './member';
import { inTurn, isFresh, memberStorageKey, readDated, removeRecord } from './storage';

export const RECOVER_AUTO_MAX = 3;
const CHECKOUT_LAPSE_FALLBACK_MS = 120_000;

/** The member's one attempt to make an order that is on its way or in doubt. */
export interface PendingOrder {
  /** Rides on every request of the attempt, so that the service makes one order at most. */
  idempotencyKey: string;
  draft: OrderDraft;
  checkoutId?: string;
  orderId: number | null;
  /** When the attempt began; for a plan order, when the member last sent it. */
  savedAt: number;
  mayHaveLanded: boolean;
  previewExpiresAt?: string;
  previewServerTime?: string;
  /** Why the service last refused the attempt. With it, the attempt is never sent again unasked. */
  lastCode?: string;
  /** Each request of the attempt was refused, none is unanswered: if the service finds no order, there is none. */
  refused?: true;
  /** The service knows the key from another request. */
  conflict?: true;
  /** Automatic recoveries and re-sends spent on it. */
  autoTries?: number;
}

function readPending(value: unknown): PendingOrder | null {
  const facts = asRecord(value) ?? {};
  const { idempotencyKey, draft = null } = facts;
  if (typeof idempotencyKey !== 'string' || draft === null) return null;
  return {
    idempotencyKey,
    draft: readDraft(draft),
    checkoutId: asText(facts['checkoutId']) ?? undefined,
    orderId: asOrderId(facts['orderId']),
    savedAt: asFiniteNumber(facts['savedAt']) ?? 0,
    mayHaveLanded: facts['mayHaveLanded'] === true,
    previewExpiresAt: asText(facts['previewExpiresAt']) ?? undefined,
    previewServerTime: asText(facts['previewServerTime']) ?? undefined,
    lastCode: asText(facts['lastCode']) ?? undefined,
    refused: facts['refused'] === true || undefined,
    conflict: facts['conflict'] === true || undefined,
    autoTries: asFiniteNumber(facts['autoTries']) ?? undefined,
  };
}

export const triesOf = ({ autoTries = 0 }: PendingOrder): number => autoTries;

/** An order may exist that nobody knows the id of. */
export function isInDoubt(record: PendingOrder): boolean {
  return record.orderId === null && record.mayHaveLanded && isFresh(record);
}

/** Whether the record is a checkout's whose preview has run out. Such a one is never sent again. */
export function checkoutLapsed(record: PendingOrder, now = systemClock.now()): boolean {
  if (!record.checkoutId) return false;
  const windowMs = Date.parse(record.previewExpiresAt ?? '') - Date.parse(record.previewServerTime ?? '');
  return now - record.savedAt > (Number.isNaN(windowMs) ? CHECKOUT_LAPSE_FALLBACK_MS : windowMs);
}

export async function loadPending(tag?: MemberTag): Promise<PendingOrder | null> {
  const key = await memberStorageKey('pending', tag);
  try {
    const record = key === null ? null : readPending(await readDated(key));
    logApp('info', '[PURCHASE] pending.load', { outcome: key === null ? 'nokey' : record ? 'hit' : 'miss' });
    return record;
  } catch {
    logApp('warn', '[PURCHASE] pending.load', { outcome: 'error' });
    return null;
  }
}

/** An attempt never forgets its order, and never gets back a try that it has spent. */
function merge(record: PendingOrder, storedText: string | null): PendingOrder {
  if (storedText === null) return record;
  const value = parseJson(storedText);
  if (value === null) logApp('warn', '[PURCHASE] pending.merge', { outcome: 'corrupt_overwrite' });
  const stored = readPending(value);
  if (stored?.idempotencyKey !== record.idempotencyKey) return record;
  const orderId = record.orderId ?? stored.orderId;
  if (orderId !== record.orderId) logApp('warn', '[PURCHASE] pending.merge', { outcome: 'keep_order', orderId });
  return { ...record, orderId, autoTries: triesOf(stored) > triesOf(record) ? stored.autoTries : record.autoTries };
}

/** A store that fails does not stop the purchase. */
export async function savePending(record: PendingOrder, tag?: MemberTag): Promise<void> {
  const key = await memberStorageKey('pending', tag);
  if (key === null) return logApp('warn', '[PURCHASE] pending.save', { outcome: 'nokey' });
  try {
    await inTurn(async () => {
      const merged = merge(record, await keyValue.get(key));
      await keyValue.set(key, JSON.stringify(merged));
      logApp('info', '[PURCHASE] pending.save', { outcome: 'ok', orderId: merged.orderId });
    });
  } catch {
    logApp('warn', '[PURCHASE] pending.save', { outcome: 'error' });
  }
}

export async function clearPending(orderId?: number, tag?: MemberTag): Promise<void> {
  const key = await memberStorageKey('pending', tag);
  try {
    if (key && (await removeRecord(key, orderId))) logApp('info', '[PURCHASE] pending.clear', { outcome: 'ok' });
  } catch {
    logApp('warn', '[PURCHASE] pending.clear', { outcome: 'error' });
  }
}
