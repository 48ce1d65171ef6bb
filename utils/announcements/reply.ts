/*
 * Checks an announcement reply from the outside in and stops at the first thing that is wrong:
 * status, envelope, code, data, server time, then the announcement's own fields. The outcome is a
 * value of one union, so callers branch on `kind`, and `detail` names the check that failed.
 * Network failures and thrown errors are put into the same `fail` shape.
 */
import { asRecord, asTrimmedText, type JsonRecord } from '@/utils/common/check';

export interface Announcement {
  id: number;
  /** Grows with each correction of the text, which does not make the announcement new again. */
  revision: number;
  title: string;
  body: string;
  publishedAt: string;
  /** Null when it never expires. */
  expiresAt: string | null;
}

type FailureReason = 'network' | 'http' | 'code' | 'shape' | 'date';

export type AnnouncementParseResult =
  | { kind: 'present'; serverTime: string; announcement: Announcement }
  | { kind: 'absent'; serverTime: string }
  | { kind: 'fail'; reason: FailureReason; detail: string };

const fail = (reason: FailureReason, detail: string): AnnouncementParseResult => ({ kind: 'fail', reason, detail });

export const networkFail = (detail: string): AnnouncementParseResult => fail('network', detail);

/**
 * Keeps just the error's name; a thrown non-Error, or an Error with a blank name, gives
 * `throw:unknown`.
 */
export const thrownFail = (error: unknown): AnnouncementParseResult =>
  networkFail(`throw:${(error instanceof Error && error.name) || 'unknown'}`);

const ISO_UTC = /^(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)(\.\d{1,3})?Z$/;

/**
 * The comparison stops at the seconds because `toISOString` writes three decimals: `07:00:00.5Z`
 * comes back as `07:00:00.500Z`, yet both begin with the same text up to the second.
 */
function isIsoUtc(value: unknown): value is string {
  const [text, toTheSecond] = (typeof value === 'string' && ISO_UTC.exec(value)) || [];
  if (!text || !toTheSecond) return false;
  const time = Date.parse(text);
  // The parser takes 30 February for a day of March.
  return Number.isFinite(time) && new Date(time).toISOString().startsWith(toTheSecond);
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0;
const isFilled = (value: unknown): value is string => asTrimmedText(value) !== null;

function parseAnnouncement(told: JsonRecord, serverTime: string): AnnouncementParseResult {
  const { id, revision, title, body, publishedAt, expiresAt } = told;
  if (!isCount(id)) return fail('shape', 'id');
  if (!isCount(revision)) return fail('shape', 'revision');
  if (!isFilled(title)) return fail('shape', 'title');
  if (!isFilled(body)) return fail('shape', 'body');
  if (!isIsoUtc(publishedAt)) return fail('date', 'publishedAt');
  // Null is a valid answer here, so a missing key must be told apart from it before the value is
  // looked at.
  if (!Object.hasOwn(told, 'expiresAt')) return fail('shape', 'expiresAt-missing');
  if (expiresAt !== null && !isIsoUtc(expiresAt)) return fail('date', 'expiresAt');
  // Built field by field, so extra fields of the reply do not get through, and the texts stay
  // untrimmed.
  return { kind: 'present', serverTime, announcement: { id, revision, title, body, publishedAt, expiresAt } };
}

/** Only a reply that says so in full means "none": a damaged one must not take a held announcement away. */
export function parseAnnouncementResponse(status: number, body: unknown): AnnouncementParseResult {
  if (status !== 200) return fail('http', `status=${status}`);
  const envelope = asRecord(body);
  if (!envelope) return fail('shape', 'body');
  if (envelope['code'] !== 0) return fail('code', `code=${String(envelope['code'])}`);
  const data = asRecord(envelope['data']);
  if (!data) return fail('shape', 'data');
  const { serverTime, announcement } = data;
  // Checked before the announcement because an `absent` result carries the server time too.
  if (!isIsoUtc(serverTime)) return fail('date', 'serverTime');
  if (!Object.hasOwn(data, 'announcement')) return fail('shape', 'announcement-missing');
  if (announcement === null) return { kind: 'absent', serverTime };
  const told = asRecord(announcement);
  return told ? parseAnnouncement(told, serverTime) : fail('shape', 'announcement');
}
