import { asRecord, asText, asTrimmedText } from '@/utils/common/check';
import { businessRefusalText } from './refusals';

const QUOTA_EXHAUSTED_TEXT_PATTERN =
  /流量已用完|流量用完|免費流量|流量不足|請兌換|quota\s*exceeded|traffic\s*exhaust|grant\s*exhaust/i;
const QUOTA_ERROR_CODES = ['QUOTA_EXCEEDED', 'GRANT_EXHAUSTED'];
const QUOTA_REASONS = ['grant_exhausted', 'quota_exhausted', 'quota_exceeded'];

/** The backend refused because the user's traffic is used up, so asking again is of no use. */
export function isQuotaExhaustedBusinessError(error: unknown): boolean {
  const text = businessRefusalText(error);
  if (text === null) return false;
  const data = asRecord(asRecord(error)?.['data']);
  const errorCode = asText(data?.['errorCode'])?.toUpperCase() ?? '';
  const reason = asText(data?.['reason'])?.toLowerCase() ?? '';
  if (errorCode === 'ACCOUNT_MISSING' || reason === 'account_missing') return false;
  if (QUOTA_ERROR_CODES.includes(errorCode) || QUOTA_REASONS.includes(reason)) return true;
  return QUOTA_EXHAUSTED_TEXT_PATTERN.test(text);
}

export function quotaExhaustedUserMessage(error: unknown): string {
  const { msg, message } = asRecord(error) ?? {};
  const own = asTrimmedText(message) ?? '';
  return asTrimmedText(msg) ?? (QUOTA_EXHAUSTED_TEXT_PATTERN.test(own) ? own : '流量已用完，請兌換或續費後再連線');
}
