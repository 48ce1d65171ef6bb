/*
 * Turns whatever a rotation threw into a kind, a text for the user and the raw text for the log.
 * An `HttpFailure` is sorted by its own kind, anything else by words in its text. Where nothing
 * matches, the user sees the raw text, shortened.
 */
import { HttpFailure } from '@/platform/http';
import { asRecord } from '@/utils/common/check';

const LONGEST_DETAIL = 80;

const MESSAGES = {
  rate_limited: '操作太頻繁，請稍後再試',
  unauthorized: '登入已過期，請重新登入後再試',
  network_error: '網路連線失敗，請檢查網路後再試',
  timeout: '請求逾時，請稍後再試',
  server_error: '伺服器暫時無法回應，請稍後再試',
};

type KnownKind = keyof typeof MESSAGES;

/** The first match decides. */
const WORDS: readonly (readonly [KnownKind, RegExp])[] = [
  ['rate_limited', /429|rate limit|too many requests/i],
  ['unauthorized', /401|unauthorized|token expired/i],
  ['network_error', /network request failed|failed to fetch|econnrefused|econnreset|etimedout/i],
  ['timeout', /aborted|timeout/i],
  ['server_error', /\b5\d\d\b|internal server error|bad gateway|service unavailable/i],
];

export interface RotateFailure {
  kind: KnownKind | 'unknown';
  /** For the user. */
  message: string;
  originalMessage: string;
}

function textOf(error: unknown): string {
  const message = asRecord(error)?.['message'];
  // Null and undefined give an empty text, which ends as the unknown error's message.
  return typeof message === 'string' ? message : String(error ?? '');
}

function kindOf(error: unknown): KnownKind | undefined {
  // Kinds other than these two count as a network error, and the text is not looked at.
  if (error instanceof HttpFailure) return ['timeout', 'aborted'].includes(error.kind) ? 'timeout' : 'network_error';
  // Order matters: "503 timeout" is a timeout, since that entry stands before the server errors.
  return WORDS.find(([, words]) => words.test(textOf(error)))?.[0];
}

export function classifyRotateError(error: unknown): RotateFailure {
  const originalMessage = textOf(error);
  const kind = kindOf(error);
  if (kind) return { kind, message: MESSAGES[kind], originalMessage };
  const isLong = originalMessage.length > LONGEST_DETAIL;
  // A text of 100 characters is cut to 77 and three dots, 80 in all.
  const detail = isLong ? `${originalMessage.slice(0, LONGEST_DETAIL - 3)}...` : originalMessage;
  return { kind: 'unknown', message: `驗證失敗：${detail || '未知錯誤'}`, originalMessage };
}

export const humanizeError = (error: unknown): string => classifyRotateError(error).message;
