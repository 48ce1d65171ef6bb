import { asRecord, asText } from '@/utils/common/check';
import type { MemberApiResult } from '@/utils/member-api';

const SERVICE_WORD = /^[A-Z][A-Z0-9_]+$/;

/** Why the service refused a commerce call; null for one that went well. */
export function purchaseErrorCode({ ok, data, msg, errorCode }: MemberApiResult): string | null {
  if (ok) return null;
  const word = msg !== null && SERVICE_WORD.test(msg) ? msg : errorCode;
  return asText(asRecord(data)?.['errorCode']) ?? word;
}
