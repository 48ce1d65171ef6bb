/** Judges a page of 1 MB from every probed site at once, as a content probe does at its worst. */
import { TextDecoder } from 'expo/src/winter/TextDecoder';
import { decodeInTurn } from '@/utils/common/long-text';
import { findTitle } from '@/utils/probes/reach/title';
import { CONTENT_PROBE_SITES } from '@/utils/probes/records/sites';
import { readPage } from '@/utils/probes/site/read-page';
import { longestStretch } from './stretch';
import { verdict } from './verdict';

const SIZE = 1024 * 1024;
const MAX_STRETCH_MS = 50;
/** Whatever else the machine does can only add time. */
const TRIES = 3;

// On a phone, text is decoded by this class, written in script.
if ('HermesInternal' in globalThis) Object.assign(globalThis, { TextDecoder });

/** Each is repeated on one line, as sites send their pages. */
const PAGES = {
  'scripts and Chinese text':
    '<a href="/watch?v=1">搜尋影片 YouTube</a><script>var g={"status":"ok",src:"i.ytimg.com"};</script>',
  'openings that never close': '"playabilityStatus":{"status":"ERROR","reason":"errorScreen <title <form ',
  'titles that never end': '<title>',
};

const READERS: Record<string, (page: Uint8Array) => Promise<unknown>> = {
  'nine pages': (page) => Promise.all(CONTENT_PROBE_SITES.map((site) => readPage(site, { status: 200 }, page))),
  'four searches for a title in pages': (page) => Promise.all(Array.from({ length: 4 }, () => findTitle(page))),
  'a whole answer': decodeInTurn,
};

function pageOf(text: string): Uint8Array {
  const bytes = Array.from(unescape(encodeURIComponent(text)), (letter) => letter.charCodeAt(0));
  return new Uint8Array(SIZE).map((_, at) => bytes[at % bytes.length] ?? 0);
}

async function measure(title: string, judge: () => Promise<unknown>): Promise<void> {
  const stretches: number[] = [];
  const startedAt = Date.now();
  while (stretches.length < TRIES) stretches.push(await longestStretch(judge));
  const stretch = Math.min(...stretches);
  console.log(`  ${title}: ${Math.round((Date.now() - startedAt) / TRIES)} ms`);
  console.log(`    longest stretch: ${stretch} ms ${verdict(stretch, MAX_STRETCH_MS)}, of ${stretches.join(', ')}`);
}

async function run(): Promise<void> {
  for (const [kind, text] of Object.entries(PAGES)) {
    const page = pageOf(text);
    for (const [what, read] of Object.entries(READERS)) await measure(`${what} of ${kind}`, () => read(page));
  }
}

// The host build of Hermes says nothing of a rejection that nobody handles.
run().catch((error: unknown) => console.error('  FAILED:', error));
