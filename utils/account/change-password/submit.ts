/*
 * Sends a password change exactly once and reduces whatever happens to an outcome and an HTTP
 * status. It does not repeat a failed request, because a lost reply leaves open whether the
 * password was changed. The caller decides whether a second submission is due.
 */
import type { backendFetch } from '@/utils/backend/fetch';
import { parseJson } from '@/utils/common/check';
import { classifyChangePasswordResponse, type ChangePasswordOutcome } from './outcome';

const CHANGE_PASSWORD_TIMEOUT_MS = 30_000;

export interface Submitted {
  outcome: ChangePasswordOutcome;
  /** Null when no reply arrived. */
  status: number | null;
}

interface Submission {
  fetchImpl: typeof backendFetch;
  /** Absolute, so that no second origin gets the request. */
  url: string;
  accessToken: string;
  brand: string;
  body: ReturnType<typeof buildChangePasswordBody>;
  timeoutMs?: number;
}

export function buildChangePasswordBody(currentPassword: string, newPassword: string, currentRefreshToken: string) {
  return { currentPassword, newPassword, currentRefreshToken };
}

/** Never rejects. */
export async function submitChangePasswordOnce(submission: Submission): Promise<Submitted> {
  const { fetchImpl, url, accessToken, brand, body, timeoutMs = CHANGE_PASSWORD_TIMEOUT_MS } = submission;
  const headers = { 'Content-Type': 'application/json', Authorization: `Bearer ${accessToken}`, 'X-Brand': brand };
  // Declared outside the try so that the catch can still report it: when the body breaks off after
  // a 200, the result is unknown with status 200.
  let status: number | null = null;
  try {
    const reply = await fetchImpl(url, { method: 'POST', headers, body: JSON.stringify(body), timeoutMs });
    status = reply.status;
    return { outcome: classifyChangePasswordResponse(status, parseJson(await reply.text())), status };
  } catch {
    return { outcome: { kind: 'unknown' }, status };
  }
}
