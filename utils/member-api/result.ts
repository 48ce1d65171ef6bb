/** How a member service call ended. The calls never reject; `data` is outside input. */
export interface MemberApiResult {
  /** The status is 2xx and the reply says code 0. */
  ok: boolean;
  /** 0 when no reply arrived. */
  httpStatus: number;
  data: unknown;
  /**
   * The server's own word, "HTTP_" and the status, "TIMEOUT" or "NETWORK_ERROR". Of a call that was not made:
   * "NO_MEMBER_TOKEN" when nobody is signed in, "MEMBER_TOKEN_UNREADABLE" when the phone cannot tell,
   * and "ACCOUNT_CHANGED" when somebody has signed in before it could be repeated.
   */
  errorCode: string | null;
  code: number | null;
  msg: string | null;
  /** Certainly nothing of the call left the phone. */
  neverSent?: true;
  /** Whole seconds, when the reply asks for a pause. */
  retryAfterSec?: number;
}

export function failedResult(errorCode: string, httpStatus = 0): MemberApiResult {
  return { ok: false, httpStatus, data: null, errorCode, code: null, msg: null };
}

/** Whether the service may have done its work without the app hearing of it, so that nobody knows. */
export function isAnswerLost({ ok, httpStatus, errorCode, code, neverSent }: MemberApiResult): boolean {
  if (httpStatus === 0) return !neverSent && (errorCode === 'TIMEOUT' || errorCode === 'NETWORK_ERROR');
  // Without the service's own word, a status below 500 is the refusal of a box on the way.
  const isRefused = httpStatus >= 400 && httpStatus < 500;
  return !ok && !code && !isRefused;
}
