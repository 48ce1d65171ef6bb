/*
 * Turns the status and the parsed body of a reply into one outcome. A refusal can come as an HTTP
 * status or as a 200 with the number in its envelope, so both are first brought to one status.
 * That status and the error code together pick a named refusal; without a match the status decides
 * alone.
 */
import { asRecord, asText } from '@/utils/common/check';
import type { TokenPair } from '@/utils/token-refresh';

/** Envelope codes that stand for the HTTP status of the same number. */
const CLASSIFIED_CHANGE_PASSWORD_CODES = [400, 401, 403, 409, 429, 503];

type FailureKind =
  | 'current_password_incorrect'
  | 'new_password_invalid'
  | 'new_password_same'
  | 'generic_failure'
  | 'session_invalid'
  | 'relogin_required'
  | 'rate_limited'
  | 'unavailable'
  /** The password may have been changed, or not. */
  | 'unknown'
  | 'busy'
  | 'not_supported'
  | 'precheck_failed';

export type ChangePasswordOutcome = ({ kind: 'success' } & TokenPair) | { kind: FailureKind };

/** By status and error code. */
const NAMED_REFUSALS: Record<string, FailureKind> = {
  '400 CURRENT_PASSWORD_INCORRECT': 'current_password_incorrect',
  '400 NEW_PASSWORD_INVALID': 'new_password_invalid',
  '400 NEW_PASSWORD_SAME_AS_CURRENT': 'new_password_same',
  '403 PASSWORD_CHANGE_NOT_ALLOWED': 'generic_failure',
  '409 PASSWORD_CHANGE_RELOGIN_REQUIRED': 'relogin_required',
  '503 PASSWORD_CHANGE_UNAVAILABLE': 'unavailable',
};

function kindOfStatus(status: number): FailureKind {
  if (status === 401 || status === 403) return 'session_invalid';
  if (status === 429) return 'rate_limited';
  return status >= 400 && status <= 499 ? 'generic_failure' : 'unknown';
}

export function classifyChangePasswordResponse(httpStatus: number, body: unknown): ChangePasswordOutcome {
  const { code, data } = asRecord(body) ?? {};
  const text = (name: string) => asText(asRecord(data)?.[name]);
  if (httpStatus === 200 && code === 0) {
    const [token, refreshToken] = [text('token'), text('refreshToken')];
    // Without both tokens the session cannot go on, yet the password may be changed, so this is no
    // plain failure.
    return token && refreshToken ? { kind: 'success', token, refreshToken } : { kind: 'unknown' };
  }
  // A 200 with code 409 counts as 409; with code 404, which is not listed, it stays 200 and ends
  // as unknown. Any other HTTP status outranks the code.
  const status = httpStatus === 200 ? (CLASSIFIED_CHANGE_PASSWORD_CODES.find((known) => known === code) ?? 200) : httpStatus;
  return { kind: NAMED_REFUSALS[`${status} ${text('errorCode')}`] ?? kindOfStatus(status) };
}
