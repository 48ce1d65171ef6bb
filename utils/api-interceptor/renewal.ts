import { endUnrenewableSession } from '@/utils/credentials/device-session';
import { tokenManager } from '@/utils/credentials/token-manager';
import { tryRefreshToken } from '@/utils/token-refresh';
import { isOfThisSession, type Call, type RenewalMarks } from './call';

/** Renews the token after a 401. Resolves to the marks of the second try, or to null when there is to be none. */
export async function renewToken(call: Call, kind: 'body' | 'http'): Promise<RenewalMarks | null> {
  const { treatment, marks } = call;
  if (treatment.isPublic || marks[kind] || (treatment.isTelemetry && marks.telemetry)) return null;
  const current = await tokenManager.getBearerToken();
  // Another call may have renewed the token while this one was on its way.
  const outcome = current && current !== call.token ? 'refreshed' : await tryRefreshToken();
  // What was asked in one user's name must not run in another's, and the refusal says nothing about his session.
  if (!isOfThisSession(call)) return null;
  if (outcome === 'refreshed') {
    return { ...marks, [kind]: true, telemetry: marks.telemetry || treatment.isTelemetry };
  }
  if (outcome === 'invalid' || outcome === 'missing') await endUnrenewableSession();
  return null;
}
