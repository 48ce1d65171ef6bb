import { PROBE_SITE_HOSTS, SEARCH_API_DOMAIN } from '@/settings/content-probe';
import { decodeLongText, inTurn, type Pause } from '@/utils/common/long-text';
import type { ContentProbeSite, LoginProbeFields } from '@/utils/probes/records';
import type { ProbeBodyInput } from './body-class';
import { s53ClassifyLoginProbe } from './login-wall';

type PageHead = Pick<ProbeBodyInput, 'status' | 'finalUrl' | 'retryAfter'>;

export interface PageReading {
  size: number;
  keywordHits: number;
  /** Only for the sites that are known to challenge visitors. */
  beginning?: { text: string; challengePhrases: string[] };
  login: LoginProbeFields;
}

const { video, updates, playerApi } = PROBE_SITE_HOSTS;
const CHALLENGING_LABELS: readonly string[] = [video.label, updates.label, playerApi.label];

const CHALLENGE_PHRASES = [
  'sign in to confirm',
  'before you continue to youtube',
  'are you a robot',
  'unusual traffic',
  'verify you are human',
  "verify you're human",
  'recaptcha',
  `${SEARCH_API_DOMAIN}/recaptcha`,
];
/** A challenge is short; further down, a real page may well mention one. */
const BEGINNING_CHARS = 65_536;

const WINDOW_CHARS = 32_768;
const LONGEST_KEYWORD = 64;

/** A window at a time: one search through a whole page would hold the event loop. */
async function countMatches(text: string, keyword: RegExp, pause: Pause): Promise<number> {
  let count = 0;
  let from = 0;
  do {
    let taken = WINDOW_CHARS;
    // A match that begins inside the window may end beyond it.
    for (const match of text.slice(from, from + WINDOW_CHARS + LONGEST_KEYWORD).matchAll(keyword)) {
      if (match.index >= WINDOW_CHARS) break;
      count += 1;
      taken = Math.max(taken, match.index + match[0].length);
    }
    from += taken;
    await pause();
  } while (from < text.length);
  return count;
}

function v9ScanBodyForBotChallenge(page: string): PageReading['beginning'] {
  const text = page.slice(0, BEGINNING_CHARS);
  const lower = text.toLowerCase();
  return { text, challengePhrases: CHALLENGE_PHRASES.filter((phrase) => lower.includes(phrase)) };
}

async function read(site: ContentProbeSite, head: PageHead, body: Uint8Array, pause: Pause): Promise<PageReading> {
  const { label, keyword, binaryBody } = site;
  const text = binaryBody ? '' : await decodeLongText(body, pause);
  return {
    size: binaryBody ? body.length : text.length,
    keywordHits: binaryBody ? 0 : await countMatches(text, keyword, pause),
    beginning: CHALLENGING_LABELS.includes(label) ? v9ScanBodyForBotChallenge(text) : undefined,
    login: await s53ClassifyLoginProbe({ label, body: text, ...head }, pause),
  };
}

/** Takes from a page all that its verdict needs, without holding the event loop. */
export function readPage(site: ContentProbeSite, head: PageHead, body: Uint8Array): Promise<PageReading> {
  return inTurn((pause) => read(site, head, body, pause));
}
