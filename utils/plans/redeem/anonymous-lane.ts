/** Brands without member sign-in keep codes by device. */
import type { HttpReply } from '@/platform/http';
import { BUILT_IN_BRAND_ID } from '@/settings/backend';
import { backendFetch } from '@/utils/backend/fetch';
import { tokenManager } from '@/utils/credentials/token-manager';
import { tryRefreshToken } from '@/utils/token-refresh';
import { legacyShortDeviceId, shortDeviceId } from '@/utils/account/install-report';

const ANON_REDEEM_PATH = `/api/client/${BUILT_IN_BRAND_ID}/redeem`;
const ANON_REDEEM_RECORDS_PATH = `${ANON_REDEEM_PATH}/records`;

type LaneRequest = { method: 'GET' } | { method: 'POST'; body: string };

/**
 * A token that is missing or cannot be read leaves the headers as they were, so the request still
 * goes out.
 */
async function withAuthHeaders(headers: Record<string, string>): Promise<Record<string, string>> {
  // The device's id is enough for the service.
  const token = await tokenManager.getToken().catch(() => null);
  return token ? { ...headers, Authorization: `Bearer ${token}` } : headers;
}

/**
 * Sends a request and, on a 401, refreshes the token and sends it once more. The second pass
 * builds its headers afresh, which is how the new token gets in, and its retried flag ends the
 * recursion: a second 401 goes back to the caller.
 */
async function authedRedeemFetch(path: string, request: LaneRequest, retried = false): Promise<HttpReply> {
  const headers = await withAuthHeaders('body' in request ? { 'Content-Type': 'application/json' } : {});
  const reply = await backendFetch(path, { ...request, headers });
  if (reply.status !== 401 || retried) return reply;
  const outcome = await tryRefreshToken();
  // An aborted refresh means that somebody else has just changed the tokens.
  return outcome === 'refreshed' || outcome === 'aborted' ? authedRedeemFetch(path, request, true) : reply;
}

/** Rejects when no reply comes. */
export async function postDeviceCode(code: string): Promise<HttpReply> {
  const [deviceId, legacyDeviceId] = await Promise.all([shortDeviceId(), legacyShortDeviceId()]);
  // Spreading false adds nothing, so the body has no legacyDeviceId key when both ids are equal.
  const body = JSON.stringify({ code, deviceId, ...(legacyDeviceId !== deviceId && { legacyDeviceId }) });
  return authedRedeemFetch(ANON_REDEEM_PATH, { method: 'POST', body });
}

/** Rejects when no reply comes. */
export async function getDeviceRecords(): Promise<HttpReply> {
  // The id stands in a query string here, so it must be encoded; in the POST it goes as JSON.
  const deviceId = encodeURIComponent(await shortDeviceId());
  return authedRedeemFetch(`${ANON_REDEEM_RECORDS_PATH}?deviceId=${deviceId}`, { method: 'GET' });
}
