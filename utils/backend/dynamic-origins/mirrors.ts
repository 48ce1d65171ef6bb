import { HttpFailure, httpRequest } from '@/platform/http';
import { ORIGIN_MIRRORS } from '@/settings/origins';
import { startDeadline } from '@/utils/common/deadline';
import { isUatBuild } from '@/utils/backend/build-flavour';
import { DYNAMIC_API_DOMAIN_CONFIG } from './config';

/** Many times what a full list takes. Deciphering runs in one stretch, which the member must not feel. */
const LONGEST_TEXT_BYTES = 64 * 1024;

interface MirrorAnswers {
  /** What the mirrors that answered serve, in their order. */
  texts: readonly string[];
  total: number;
  /** One entry a mirror: its host, how it ended and how long it took. */
  detail: readonly string[];
}

type Outcome = { text: string } | { reason: string };

async function ask(url: string, signal: AbortSignal): Promise<Outcome> {
  try {
    const reply = await httpRequest(url, { signal, bodyLimit: LONGEST_TEXT_BYTES });
    if (!reply.ok) return { reason: `http_${reply.status}` };
    if ((await reply.bytes()).length > LONGEST_TEXT_BYTES) return { reason: 'too_large' };
    const text = (await reply.text()).trim();
    return text ? { text } : { reason: 'empty' };
  } catch (error) {
    const aborted = signal.aborted || (error instanceof HttpFailure && error.kind === 'aborted');
    return { reason: aborted ? 'abort' : 'network' };
  }
}

/** Asks all mirrors at once, within one time for all of them. */
export function askMirrors(): { answers: Promise<MirrorAnswers>; abort(): void } {
  const urls = ORIGIN_MIRRORS[isUatBuild() ? 'uat' : 'production'];
  const deadline = startDeadline(DYNAMIC_API_DOMAIN_CONFIG.fetchTimeoutMs);
  const startedAt = Date.now();
  const visit = async (url: string) => {
    const outcome = await ask(url, deadline.signal);
    const host = /^https:\/\/([^/?#]+)/.exec(url)?.[1] ?? 'unknown';
    return { outcome, detail: `${host}:${'text' in outcome ? 'ok' : outcome.reason}:${Date.now() - startedAt}` };
  };
  const answers = Promise.all(urls.map(visit)).then((visits) => ({
    texts: visits.flatMap(({ outcome }) => ('text' in outcome ? [outcome.text] : [])),
    total: urls.length,
    detail: visits.map(({ detail }) => detail),
  }));
  return { answers: answers.finally(deadline.end), abort: deadline.cancel };
}
