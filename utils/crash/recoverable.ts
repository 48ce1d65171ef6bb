import { asRecord } from '@/utils/common/check';

const SIGNS = ["Failed to construct 'Response'", 'status provided', 'outside the range'];

/** The HTTP client could not build a reply for an impossible status: that request failed, and the app is fine. */
export function isRecoverableFetchResponseRangeError(error: unknown): boolean {
  const { name, message } = asRecord(error) ?? {};
  return name === 'RangeError' && typeof message === 'string' && SIGNS.every((sign) => message.includes(sign));
}
