import type { HttpReply } from '@/platform/http';
import { recordBoApiOutcome } from '@/utils/backend/connect-reachability';
import { displayBoText, parseDenyPayload, TicketDenyError } from '@/utils/backend/message';
import { asRecord, asText, optionalText } from '@/utils/common/check';
import { DEVICE_SESSION_REVOKED, handleDeviceSessionRevoked, isDeviceSessionRevoked } from '@/utils/credentials/device-session';
import { isOfThisSession, logCall, logFailure, toastUnlessSilent, type Call, type RenewalMarks } from './call';
import { ApiError, HttpStatusError } from './errors';
import { trackApiError, endFailureRun } from './failure-run';
import { renewToken } from './renewal';

/** The backend's data, or the marks with which the call is to be sent again. */
export type Outcome = { data: unknown } | { again: RenewalMarks };

/** The code with which callers tell their own story of the device limit. */
const DEVICE_LIMIT_CODE = 2;
const STATUSES_WITH_DENIAL = [400, 403, 429];

/** Reads a 2xx reply. */
export async function readEnvelope(call: Call, reply: HttpReply, elapsedMs: number): Promise<Outcome> {
  const body = asRecord(await reply.json());
  const code = body?.['code'];
  if (!body || typeof code !== 'number') throw new SyntaxError('The reply is no backend envelope');
  const data = body['data'];
  if (code === 0) {
    endFailureRun();
    logCall(call, elapsedMs, { statusCode: reply.status });
    recordBoApiOutcome(elapsedMs, false);
    return { data };
  }

  const error = new ApiError(code, optionalText(body['msg']), data);
  if (code === 401) {
    if (isDeviceSessionRevoked(body)) throw revoked(call, elapsedMs, 'body_401', { code }, error);
    const again = await renewToken(call, 'body');
    if (again) return { again };
  }

  const text = `业务错误: code ${code}, msg: ${error.msg || '未知错误'}`;
  logCall(call, elapsedMs, { statusCode: reply.status, error: text });
  logFailure(call, elapsedMs, { code, msg: error.msg }, '（業務錯誤）');
  if (code !== DEVICE_LIMIT_CODE) {
    const reason = asText(asRecord(data)?.['denyReason']);
    toastUnlessSilent(call, displayBoText(error.msg || `请求失败: code ${code}`, 'api_biz_toast', reason));
  }
  throw error;
}

/** Reads a reply whose status is no success. */
export async function readRefusal(call: Call, reply: HttpReply, elapsedMs: number): Promise<Outcome> {
  const { status, statusText } = reply;
  const hasReason = status === 401 || STATUSES_WITH_DENIAL.includes(status);
  const body: unknown = hasReason ? await reply.json().catch(() => null) : null; // An unreadable reason is none.
  if (status === 401) {
    if (isDeviceSessionRevoked(body)) {
      const { msg, data } = asRecord(body) ?? {};
      throw revoked(call, elapsedMs, 'http_401', { statusCode: status }, new ApiError(status, optionalText(msg), data));
    }
    const again = await renewToken(call, 'http');
    if (again) return { again };
  }

  const denial = STATUSES_WITH_DENIAL.includes(status) ? parseDenyPayload(body) : null;
  const plain = new HttpStatusError(status, statusText);
  const error = denial ? new TicketDenyError(status, denial.denyReason, denial.msg, denial.snapshot) : plain;
  const { denyReason = null, snapshot: denySnapshot = null } = denial ?? {};
  logCall(call, elapsedMs, { statusCode: status, error: plain.message });
  logFailure(call, elapsedMs, { statusCode: status, error: plain.message, denyReason, denySnapshot });
  const text = denial ? error.message : `请求失败: ${statusText || '未知错误'}`;
  toastUnlessSilent(call, displayBoText(text, 'api_http_toast', denyReason));
  trackApiError(denyReason ?? plain.message);
  throw error;
}

/** Starts the sign-out of a revoked device, which shows its own alert, and returns the call's error. */
function revoked(call: Call, elapsedMs: number, kind: 'body_401' | 'http_401', status: object, error: ApiError): ApiError {
  const fields = { ...status, errorCode: DEVICE_SESSION_REVOKED };
  logFailure(call, elapsedMs, fields, '（裝置 session 已撤銷）');
  trackApiError(`${kind === 'body_401' ? 'revoked_body_401' : 'revoked_401'} ${call.url}`);
  if (isOfThisSession(call)) void handleDeviceSessionRevoked(`api_interceptor_${kind}`);
  return error;
}
