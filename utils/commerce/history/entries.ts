/*
 * Fetches pages of the member's subscription history and reads them into typed entries. The reply
 * is treated as unknown data: each field is checked, and a missing one becomes null or empty text
 * instead of failing the page. Only an entry without a grant id is dropped, and only a failed
 * reply or one without a list makes the whole page null.
 */
import { asRecord, asText, asTextOrNumber } from '@/utils/common/check';
import { getSubscriptionHistory, type MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';

export interface SubscriptionHistoryEntry {
  grantId: string;
  /** "PURCHASE", "MANUAL" or another source. */
  sourceType: string;
  productId: string | null;
  duration: { unit: string; count: number } | null;
  grantedAt: string | null;
  validUntilAfterGrant: string | null;
  /** "APPLIED", "REVOKED" or another word. */
  status: string;
  payment: { amount: string | number; currencyCode: string; paymentMethod: string; paidAt: string | null } | null;
}

interface HistoryPage {
  items: SubscriptionHistoryEntry[];
  /** Null on the last page. */
  nextCursor: string | null;
  /**
   * Read only for the log line of the first page.
   */
  dataStatus: string | null;
}

function readDuration(value: unknown): SubscriptionHistoryEntry['duration'] {
  const facts = asRecord(value) ?? {};
  // NaN stands in for a missing count because Number(null) is 0, which would pass the finite check
  // as a real duration.
  const count = Number(asTextOrNumber(facts['count']) ?? NaN);
  return Number.isFinite(count) ? { unit: asText(facts['unit']) ?? '', count } : null;
}

/**
 * Null when there is no payment record. A record with gaps is kept, with empty texts in them.
 */
function readPayment(value: unknown): SubscriptionHistoryEntry['payment'] {
  const facts = asRecord(value);
  return (
    facts && {
      amount: asTextOrNumber(facts['amount']) ?? '',
      currencyCode: asText(facts['currencyCode']) ?? '',
      paymentMethod: asText(facts['paymentMethod']) ?? '',
      paidAt: asText(facts['paidAt']),
    }
  );
}

function readEntry(item: unknown): SubscriptionHistoryEntry | null {
  const facts = asRecord(item) ?? {};
  const grantId = asTextOrNumber(facts['grantId']);
  // The id is the card's key and what finds repeated entries, so an entry is useless without it.
  // It is made text, so that 7 and "7" count as the same grant.
  if (grantId === null) return null;
  return {
    grantId: String(grantId),
    sourceType: asText(facts['sourceType']) ?? '',
    productId: asText(facts['productId']),
    duration: readDuration(facts['duration']),
    grantedAt: asText(facts['grantedAt']),
    validUntilAfterGrant: asText(facts['validUntilAfterGrant']),
    status: asText(facts['status']) ?? '',
    payment: readPayment(facts['payment']),
  };
}

/**
 * Without a cursor this asks for the first page; otherwise pass the nextCursor of the page before.
 */
export function fetchHistory(cursor?: string): Promise<MemberApiResult> {
  return callWithMemberAuth((token) => getSubscriptionHistory(token, cursor));
}

/** Null also for a good reply without a list: that does not say that there was no grant. */
export function readHistoryPage({ ok, data }: MemberApiResult): HistoryPage | null {
  const { items, nextCursor, dataStatus } = asRecord(data) ?? {};
  if (!ok || !Array.isArray(items)) return null;
  // An unreadable item turns into an empty list, which flatMap removes: null followed by an entry
  // with id 7 gives one entry.
  return {
    items: items.flatMap((item) => readEntry(item) ?? []),
    nextCursor: asText(nextCursor),
    dataStatus: asText(dataStatus),
  };
}
