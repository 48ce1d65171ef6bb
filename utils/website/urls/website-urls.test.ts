/*
 * Follows the list of official sites from the check of single entries through the vote among
 * mirrors and the stored copy to the choice by probing. Each test gets an empty store and a new
 * WebsiteUrls, so no list or remembered pick leaks into the next. The tests of opening run on fake
 * timers, which makes waiting times exact enough to compare to the millisecond.
 */
import { reply, setHttpFetch } from '@/tests/platform/http';
import { stored } from '@/tests/platform/key-value';
import { createPublished } from '@/tools/service/published';
import { refreshDynamicApiOrigins } from '@/utils/backend/dynamic-origins';
import { logApp } from '@/utils/logger';
import { probeWebsiteUrl } from './probe';
import { validateWebsiteUrls } from './validate';
import { WebsiteUrls } from './website-urls';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const KEY = 'websiteUrls:list:v1';
const BUILT_IN = 'https://site.test';
const A = 'https://a.test';
const B = 'https://b.test';
const C = 'https://c.test';
/**
 * JSON.stringify leaves out an undefined value, so text() is a readable payload without a list,
 * unlike a broken text such as "<html>".
 */
const text = (websiteUrls?: unknown) => JSON.stringify({ apiUrls: [], websiteUrls });
/**
 * Collects the details logged under this message, whatever the level.
 */
const logged = (message: string) =>
  jest.mocked(logApp).mock.calls.flatMap((call) => (call[1] === message ? [call[2]] : []));

let sites: WebsiteUrls;

beforeEach(() => {
  jest.mocked(logApp).mockClear();
  stored.clear();
  sites = new WebsiteUrls();
});

test.each([
  [5, 'not_string'],
  [`https://${'a'.repeat(2041)}`, 'too_long'],
  ['https://a b.test', 'non_ascii'],
  ['a.test', 'unparseable'],
  ['http://a.test', 'protocol'],
  ['https:a.test', 'shape'],
  ['https://me@a.test', 'credentials'],
  ['https://[::1]', 'host_ipv6'],
  ['https://a.test:443', 'port'],
  ['https://a.test/?', 'search'],
  ['https://a.test#', 'hash'],
  ['https://a.test/path', 'pathname'],
  ['https://a.test\\', 'pathname'],
  ['https://1.2.3.4', 'host_ipv4'],
  ['https://0x7f000001', 'host_ipv4'],
  ['https://exa_mple.com', 'host_charset'],
  ['https://%61.test', 'host_charset'],
  [`https://${'a.'.repeat(126)}test`, 'host_too_long'],
  ['https://localhost', 'host_labels'],
  ['https://a.test.', 'host_labels'],
  [`https://${'a'.repeat(64)}.test`, 'host_label_too_long'],
  ['https://-a.example.com', 'host_label_hyphen'],
])('refuses the entry %j: %s', (entry, reason) => {
  // The valid entry in front shows that one bad entry refuses the whole list, and that the reason
  // carries its position, counted from 0.
  expect(validateWebsiteUrls([A, entry])).toEqual({ ok: false, reason: `item1_${reason}` });
});

// Eleven entries are one too many. The last row shows that case and a final slash are evened out,
// while duplicates stay.
test.each([
  [undefined, { ok: false, reason: 'absent' }],
  ['https://a.test', { ok: false, reason: 'not_array' }],
  [[], { ok: false, reason: 'empty' }],
  [Array(11).fill(A), { ok: false, reason: 'too_many' }],
  [['https://Example.COM', 'https://example.com/'], { ok: true, urls: ['https://example.com', 'https://example.com'] }],
])('checks the list %j', (list, expected) => expect(validateWebsiteUrls(list)).toEqual(expected));

// The columns are the texts, the picked address, the reason and the mismatch flag. Two equal lists
// win over a broken mirror, yet the flag is still raised. Two broken texts alone raise none, as
// there is nothing they differ from.
test.each([
  ['one mirror', [text([A])], A, 'none', false],
  ['two that agree', [text([A]), text([A])], A, 'none', false],
  ['two that differ', [text([A]), text([B])], BUILT_IN, 'single_vote_disputed', true],
  ['two against a broken one', ['<html>', text([B, A]), text([B, A])], B, 'none', true],
  ['a list against none', [text(), text([A])], BUILT_IN, 'single_vote_disputed', true],
  ['a bad list', [text(['http://a.test'])], BUILT_IN, 'item0_protocol', false],
  ['broken ones', ['<html>', '<html>'], BUILT_IN, 'no_json', false],
])('believes %s only as far as the vote goes', async (_, texts, url, reason, websiteUrlsMismatch) => {
  sites.ingestPublishedPlaintexts(texts);
  expect(sites.pick(BUILT_IN)).toMatchObject({ url, reason });
  // No accepted list here starts with the built-in site, so another address means that a list was
  // accepted and must be stored.
  expect(stored.has(KEY)).toBe(url !== BUILT_IN);
  expect(logged('website_urls_received')).toEqual([
    expect.objectContaining({ invalidReason: reason, websiteUrlsMismatch, mirrorCount: texts.length }),
  ]);
});

test('learns the sites from the text in which the API origins are published', async () => {
  setHttpFetch(async () => reply(200, createPublished().encipher({ websiteUrls: [B] })));
  // Arming comes first, because the handler has to be in place when the refresh delivers the
  // texts.
  sites.arm();
  await refreshDynamicApiOrigins('startup');
  expect(sites.pick(BUILT_IN)).toMatchObject({ url: B, source: 'fetched' });
});

test('loads the list of an earlier run, but never over a fresh one', async () => {
  stored.set(KEY, JSON.stringify([A]));
  await sites.hydrateWebsiteUrls();
  expect(sites.pick(BUILT_IN)).toMatchObject({ url: A, source: 'cache' });

  const late = new WebsiteUrls();
  // Not awaited yet: the read of the store is still under way when the vote comes in, and load()
  // must then leave the fetched list alone.
  const hydration = late.hydrateWebsiteUrls();
  late.ingestPublishedPlaintexts([text([B])]);
  await hydration;
  expect(late.pick(BUILT_IN)).toMatchObject({ url: B, source: 'fetched' });
});

describe('opening the site', () => {
  /** Plays sites that answer after a time. */
  const answers = (times: Record<string, readonly [delayMs: number, result: string]>) =>
    jest.fn((origin: string) => {
      // A site without an entry fails at once.
      const [delayMs, result] = times[origin] ?? [0, 'network'];
      return new Promise<string>((resolve) => setTimeout(() => resolve(result), delayMs));
    });

  beforeEach(() => jest.useFakeTimers());
  afterEach(() => jest.useRealTimers());

  async function timeOpening(probe: ReturnType<typeof answers>) {
    const startedAt = Date.now();
    // The time is taken when open() settles, not after the 4000 ms advanced below, which outlast
    // the total probe limit of 3500.
    const opened = sites.open(BUILT_IN, probe).then((url) => [url, Date.now() - startedAt]);
    await jest.advanceTimersByTimeAsync(4000);
    return opened;
  }

  // The last column is the time until the choice is made. In the first row B answers at 100, but A
  // stands before it and is awaited until 2900. In the third A never settles in time, so the total
  // limit ends the wait at 3500 and C is the first that has answered.
  test.each([
    ['an earlier slow one before a later fast one', { [A]: [2900, 'ok_404'], [B]: [100, 'ok_200'] }, A, 2900],
    ['the next when the first is silent', { [A]: [3000, 'timeout'], [B]: [100, 'ok_200'] }, B, 3000],
    ['the next when the first never ends', { [A]: [9999, 'timeout'], [C]: [100, 'ok_200'] }, C, 3500],
    ['the first when none answers', { [A]: [50, 'http_502'] }, A, 50],
  ] as const)('takes %s', async (_, times, url, afterMs) => {
    sites.ingestPublishedPlaintexts([text([A, B, C])]);
    expect(await timeOpening(answers(times))).toEqual([url, afterMs]);
  });

  test('remembers the pick for half an hour, while the list stays the same', async () => {
    const probe = answers({ [B]: [0, 'ok_200'] });
    sites.ingestPublishedPlaintexts([text([A, B])]);
    await timeOpening(probe);
    expect(await timeOpening(probe)).toEqual([B, 0]);
    // One pass over two sites makes two calls, so the second opening asked nobody.
    expect(probe).toHaveBeenCalledTimes(2);
    // With the twice 4000 ms already advanced, the pick is now 30 minutes and 8 seconds old.
    jest.setSystemTime(Date.now() + 30 * 60_000);
    await timeOpening(probe);
    expect(probe).toHaveBeenCalledTimes(4);
    // B keeps its position, but the changed list makes another key, so the sites are probed again.
    sites.ingestPublishedPlaintexts([text([C, B])]);
    await timeOpening(probe);
    expect(probe).toHaveBeenCalledTimes(6);
  });

  test('probes nothing when there is no choice', async () => {
    const probe = answers({});
    expect(await sites.open(BUILT_IN, probe)).toBe(BUILT_IN);
    expect(probe).not.toHaveBeenCalled();
  });

  test.each([
    ['ok_403', async () => reply(403)],
    ['http_500', async () => reply(500)],
    ['network', () => Promise.reject(new Error('refused'))],
    ['timeout', (_: string, { signal }: { signal?: AbortSignal }) =>
      new Promise<never>((_resolve, reject) => signal?.addEventListener('abort', () => reject(new Error('aborted'))))],
  ] as const)('tells that a site answers with %s', async (expected, fetch) => {
    setHttpFetch(fetch);
    const result = probeWebsiteUrl(A);
    // Reaches the limit for a single site. The hanging request rejects only when its signal is
    // aborted, which is what makes it a timeout and not a network failure.
    await jest.advanceTimersByTimeAsync(3000);
    expect(await result).toBe(expected);
  });
});
