import { CONSENT_HOSTS } from '@/settings/content-probe';
import type { Pause } from '@/utils/common/long-text';
import { BODY_SIGNS, SORRY, SORRY_PAGE, type ProbeBodyClass } from './body-signs';

export interface ProbeBodyInput {
  body?: string;
  status?: number;
  finalUrl?: string | null;
  /** The size of the whole body, where `body` is only its beginning. */
  contentLength?: number;
  retryAfter?: string | null;
  /** What only the real page holds. */
  marker?: RegExp;
}

const DEFAULT_MARKER = /<title(?:\s[^<>]*)?>(?:YouTube|Google|Google 搜尋)<\/title>/i;
/** A page this large without its marker was more likely redesigned than replaced. */
const DRIFTED_PAGE_CHARS = 5000;
const NAMED_REDIRECTS = [301, 302, 303, 307, 308];

function redirectName(status: number): string {
  if (status === 304) return 'http_304_not_modified';
  return NAMED_REDIRECTS.includes(status) ? `http_${status}` : 'http_3xx';
}

function classifyHead({ status = 0, finalUrl, retryAfter }: ProbeBodyInput): ProbeBodyClass | null {
  const url = finalUrl?.toLowerCase() ?? '';
  const confidence = 'high';
  if (status === 429) return { class: 'rate_limit', subClass: 'http_429', confidence };
  if (status === 503 && /^\d+$/.test(retryAfter?.trim() ?? '')) {
    return { class: 'rate_limit', subClass: 'http_503_retry', confidence };
  }
  if (CONSENT_HOSTS.some((host) => url.includes(host))) {
    return { class: 'bot_challenge', subClass: 'consent_redirect', confidence };
  }
  if (SORRY_PAGE.test(url)) return SORRY;
  return status >= 300 && status < 400 ? { class: 'redirect', subClass: redirectName(status), confidence } : null;
}

/** Yields before every pass over the body. */
function* classify(input: ProbeBodyInput): Generator<void, ProbeBodyClass> {
  const { body = '', contentLength = body.length, marker = DEFAULT_MARKER } = input;
  const byHead = classifyHead(input);
  if (byHead) return byHead;

  for (const [verdict, ...signs] of BODY_SIGNS) {
    let found = true;
    for (const sign of signs) {
      yield;
      found &&= sign(body);
    }
    if (found) return verdict;
  }
  yield;
  // `test` would go on from where a global pattern last matched.
  if (body.search(marker) >= 0) return { class: 'marker_present', confidence: 'high' };
  if (contentLength >= DRIFTED_PAGE_CHARS) return { class: 'degraded_marker_drift', confidence: 'low' };
  return { class: 'marker_absent_unknown', confidence: 'low' };
}

/** Whether a response is the page, or what stands in its place. For short bodies: it holds the event loop. */
export function classifyProbeBody(input: ProbeBodyInput): ProbeBodyClass {
  const steps = classify(input);
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}

/** The same for a whole page, which shares the event loop meanwhile. */
export async function classifyLongProbeBody(input: ProbeBodyInput, pause: Pause): Promise<ProbeBodyClass> {
  const steps = classify(input);
  let step = steps.next();
  for (; !step.done; step = steps.next()) await pause();
  return step.value;
}

const EXCUSED_CLASSES = ['marker_present', 'degraded_marker_drift', 'geo_block', 'rate_limit', 'redirect'];

/** Whether a failed page of this class is held against the outbound that fetched it. */
export function classCountsTowardBanList(bodyClass: string): boolean {
  return !EXCUSED_CLASSES.includes(bodyClass);
}

export function classShouldEmitChallengeEvent(bodyClass: string): boolean {
  return ['bot_challenge', 'captcha', 'rate_limit'].includes(bodyClass);
}
