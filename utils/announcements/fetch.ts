/*
 * Asks the backend for the announcement of this platform and turns whatever comes back, or fails
 * to, into a parse result. `callWithMemberAuth` runs `ask` with a token; `ask` keeps the status
 * and the whole body, so that `parseAnnouncementResponse` can judge both. Status 0 stands for no
 * reply at all and bypasses the parser.
 */
import { appInfo } from '@/platform/app-info';
import { backendFetch } from '@/utils/backend/fetch';
import { asFiniteNumber, asRecord, asText, parseJson } from '@/utils/common/check';
import { failedResult, isTimeout, type MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { isCnSimEnabled } from '@/utils/backend/build-flavour';
import { type AnnouncementParseResult, networkFail, parseAnnouncementResponse, thrownFail } from './reply';

/** Unlike other member calls, its `data` is the whole body: the envelope is checked too. */
async function ask(token: string): Promise<MemberApiResult> {
  try {
    const reply = await backendFetch(`/api/v1/announcements/current?platform=${appInfo.platform}`, {
      sendOnce: true,
      headers: { Authorization: `Bearer ${token}`, ...(isCnSimEnabled() && { 'CF-IPCountry': 'CN' }) },
    });
    const { status } = reply;
    const body = parseJson(await reply.text().catch(() => ''));
    // A body that is no object yields no fields, so an HTML page sent with status 502 ends as not
    // ok with `HTTP_502`.
    const { code, msg, data } = asRecord(body) ?? {};
    return {
      ok: status === 200 && code === 0,
      httpStatus: status,
      data: body,
      errorCode: code === 0 ? null : (asText(asRecord(data)?.['errorCode']) ?? `HTTP_${status}`),
      code: asFiniteNumber(code),
      msg: asText(msg),
    };
  } catch (error) {
    return failedResult(isTimeout(error) ? 'TIMEOUT' : 'NETWORK_ERROR');
  }
}

/** Never rejects. */
export async function fetchCurrentAnnouncement(): Promise<AnnouncementParseResult> {
  try {
    const { httpStatus, data, errorCode } = await callWithMemberAuth(ask);
    return httpStatus === 0 ? networkFail(errorCode ?? 'unknown') : parseAnnouncementResponse(httpStatus, data);
  } catch (error) {
    // A throw from the auth wrapper or the parser becomes a network failure here, which keeps the
    // promise from rejecting.
    return thrownFail(error);
  }
}
