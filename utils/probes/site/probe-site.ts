/*
 * Requests one site under a single time limit and flattens whatever happens into one result
 * record. A failed request is judged from its kind and from how far it got; a reply has its page
 * read first and is then judged by status, challenge phrases, size and keywords, in that order.
 * Each judge returns findings, and the absence of `error` in them is what makes the site pass, so
 * a new judgement must set `error` to count as a failure.
 */
import { completeProbeFlight, registerProbeFlight } from '@/utils/probe-flight-registry';
import { v9EncodeBodySampleBase64 } from '@/utils/probes/native';
import {
  fireProbeHeadersApplied,
  PAGE_HEADERS,
  type ContentProbeSite,
  type ContentProbeSiteResult,
} from '@/utils/probes/records';
import { timedRequest, type ReplyHead, type RequestFailure, type RequestSuccess } from '@/utils/probes/request';
import { getVpnProbeScope } from '@/utils/probes/scope';
import { classifyFetchFailMode } from './fail-mode';
import { readPage, type PageReading } from './read-page';

const TIMEOUT_MS = 15_000;
const ERROR_CHARS = 64;

/** A site passes when there is no `error`. */
type Findings = Omit<ContentProbeSiteResult, 'label' | 'url' | 'ok' | 'elapsedMs' | 'playability_signal'>;

function headFindings(site: ContentProbeSite, { status, url }: ReplyHead) {
  // Spreading `false` adds no keys, so a reply without an address has neither `finalUrl` nor
  // `redirected`.
  return { httpCode: status, ...(url !== '' && { finalUrl: url, redirected: url !== site.url }) };
}

function judgeFailure(site: ContentProbeSite, { kind, timedOut, head, message }: RequestFailure): Findings {
  // A head that is already there means the time ran out in the body, so the status and address are
  // kept.
  if (timedOut && head) return { ...headFindings(site, head), error: 'timeout-body', failmode: 'timeout_body' };
  // A cancelled request is reported as `timeout` too. An empty message becomes `unknown`, because
  // an empty `error` would say nothing.
  const error = timedOut || kind === 'aborted' ? 'timeout' : message.slice(0, ERROR_CHARS) || 'unknown';
  return { error, failmode: classifyFetchFailMode(kind) };
}

function judgePage(site: ContentProbeSite, { size, keywordHits, beginning }: PageReading): Findings {
  // A challenge page is often small and poor in keywords, so it must be recognised before those
  // checks name it otherwise.
  if (beginning?.challengePhrases.length) {
    return { error: 'bot_challenge_detected', failmode: 'bot_challenge_detected', raw_failmode: 'ok' };
  }
  if (size < site.minBytes) return { error: 'body_too_small', failmode: 'ok' };
  return keywordHits < site.minKeywordCount ? { error: 'keyword_below_threshold', failmode: 'ok' } : { failmode: 'ok' };
}

/** The body is null when the status is no answer. */
async function judgeReply(site: ContentProbeSite, reply: RequestSuccess<Uint8Array | null>): Promise<Findings> {
  const { head, value: body } = reply;
  const { status, url: finalUrl } = head;
  const retryAfter = head.header('retry-after');
  // A refused status has no body, but an empty one is still read: the login fields can come from
  // the status, address or `retry-after` alone, as with a 429.
  const page = await readPage(site, { status, finalUrl, retryAfter }, body ?? new Uint8Array());
  const known = { ...headFindings(site, head), ...page.login };
  if (!body) return { ...known, error: `http_${status}`, failmode: `http_${status}` };

  const sample = page.beginning && {
    body_keywords_detected: page.beginning.challengePhrases,
    body_first_chunk_bytes: page.beginning.text.length,
    body_sample_b64: v9EncodeBodySampleBase64(page.beginning.text),
  };
  return { ...known, bodyBytes: page.size, keywordHits: page.keywordHits, ...sample, ...judgePage(site, page) };
}

async function probeSiteInner(site: ContentProbeSite): Promise<ContentProbeSiteResult> {
  const { label, url, acceptHttpCodes } = site;
  fireProbeHeadersApplied(`content-plane:${label}`);
  const { signal } = getVpnProbeScope();
  // When a site lists accepted codes, the list replaces `reply.ok`: even a 200 must then be on it.
  // Returning null leaves the body unread, and `judgeReply` turns that into `http_403` and the
  // like.
  const outcome = await timedRequest(url, { headers: PAGE_HEADERS, timeoutMs: TIMEOUT_MS, signal }, (reply) =>
    (acceptHttpCodes?.includes(reply.status) ?? reply.ok) ? reply.bytes() : null,
  );
  const findings = outcome.failed ? judgeFailure(site, outcome) : await judgeReply(site, outcome);
  const ok = findings.error === undefined;
  // The time is the site's own: the page's wait for its turn to be read is not in it.
  return { label, url, ok, elapsedMs: outcome.elapsedMs, ...findings, ...(!ok && { playability_signal: 'none' }) };
}

/** Fetches one page and says whether the real one came. A failure is a result like any other. */
export async function probeSite(site: ContentProbeSite): Promise<ContentProbeSiteResult> {
  const flight = `content-plane.${site.label}`;
  // Registered before the request starts, and completed in `finally`, so that an exception cannot
  // leave the flight open.
  registerProbeFlight(flight, site.url);
  try {
    return await probeSiteInner(site);
  } finally {
    completeProbeFlight(flight);
  }
}
