import { backendFetch, type BackendRequest } from '@/utils/backend/fetch';
import { asRecord, type JsonRecord } from '@/utils/common/check';
import { tokenManager } from '@/utils/credentials/token-manager';
import { tryRefreshToken } from '@/utils/token-refresh';

const POST_TIMEOUT_MS = 15_000;

export interface Answer {
  status: number;
  envelope: JsonRecord | null;
  data: JsonRecord | null;
  /** Both the status and the envelope's code say so. */
  isSuccess: boolean;
  /** The backend has no quick sign-in. */
  isUnsupported: boolean;
}

/** Rejects only when there is no reply. */
export async function ask(target: string, request: BackendRequest): Promise<Answer> {
  const reply = await backendFetch(target, request);
  const { ok, status } = reply;
  const envelope = asRecord(await reply.json().catch(() => null)); // An unreadable body is none.
  return {
    status,
    envelope,
    data: asRecord(envelope?.['data']),
    isSuccess: ok && envelope?.['code'] === 0,
    isUnsupported: status === 404 || status === 405,
  };
}

export function post(target: string, body: object, bearer?: string): Promise<Answer> {
  const headers = { 'Content-Type': 'application/json', ...(bearer && { Authorization: `Bearer ${bearer}` }) };
  return ask(target, { method: 'POST', headers, body: JSON.stringify(body), timeoutMs: POST_TIMEOUT_MS });
}

/** The session's token is renewed once when it is refused. A caller's own token is not the session's, so it never is. */
export async function authenticatedPost(path: string, body: object, ownToken?: string): Promise<Answer> {
  const epoch = tokenManager.getMutationEpoch('legacy');
  const token = ownToken ?? (await tokenManager.getToken());
  if (!token) throw new Error('Missing access token');
  const answer = await post(path, body, token);
  if (ownToken || answer.status !== 401) return answer;
  const renewed = (await tryRefreshToken()) === 'refreshed' ? await tokenManager.getToken() : null;
  // What was asked in one user's name must not run in another's.
  return renewed && tokenManager.isMutationEpoch(epoch, 'legacy') ? post(path, body, renewed) : answer;
}
