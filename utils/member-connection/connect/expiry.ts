import { SK6_DIRECT_TAG } from '@/settings/engine';
import { asFiniteNumber, asRecord, asTrimmedText, type JsonRecord } from '@/utils/common/check';

/** Milliseconds since the epoch, from such a number or a date; null when it names no time to come. */
export function parseTicketExpiresAt(value: unknown, now = Date.now()): number | null {
  const at = asFiniteNumber(value) ?? Date.parse(asTrimmedText(value) ?? '');
  return at > now ? at : null;
}

/** When a version 3 ticket ends: with the session of its direct profile, else with the first that ends. */
export function extractV3TicketExpiresAt(ticket: JsonRecord, now = Date.now()): number | null {
  const { profiles } = ticket;
  const ends = (Array.isArray(profiles) ? profiles : []).flatMap((entry: unknown) => {
    const { protocol, profileSession } = asRecord(entry) ?? {};
    const { expiresAt, ttlSeconds } = asRecord(profileSession) ?? {};
    const lifeMs = (asFiniteNumber(ttlSeconds) ?? 0) * 1000;
    const at = parseTicketExpiresAt(expiresAt, now) ?? (lifeMs > 0 ? now + lifeMs : null);
    return at === null ? [] : [{ protocol, at }];
  });
  return (ends.find(({ protocol }) => protocol === SK6_DIRECT_TAG) ?? ends[0])?.at ?? null;
}
