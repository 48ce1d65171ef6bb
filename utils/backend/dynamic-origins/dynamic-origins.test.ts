/*
 * Drives DynamicOrigins with faked mirrors and a clock that stands still until a test moves it. A
 * refresh asks three mirrors for enciphered lists, and its outcome is read from the stored pool
 * and the last log report. It gives undefined when no refresh is due, otherwise a promise. The
 * last test uses the real clock and a local service, where app state and failing hosts start
 * refreshes.
 */
import { createCipheriv } from 'node:crypto';
import { ORIGIN_PAYLOAD_IV } from '@/settings/origins';
import { joinLocalService } from '@/tests/fixtures/local-service';
import { changeAppState } from '@/tests/platform/app-state';
import { reply, setHttpFetch, type HttpFetch } from '@/tests/platform/http';
import { stored } from '@/tests/platform/key-value';
import { createPublished, PUBLISHED_API_ORIGINS } from '@/tools/service/published';
import { backendFetch } from '@/utils/backend/fetch';
import { parseJson } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { DynamicOrigins } from './dynamic-origins';
import { normalizeOrigin } from './origin';
import type { DynamicOriginPool } from './stored-pool';

jest.mock('@/utils/logger', () => ({ ...jest.requireActual('@/utils/logger'), logApp: jest.fn() }));

const KEY = 'apiOrigins:pool:v1';
const MINUTE = 60_000;
const { encipher } = createPublished();
const publish = (...apiUrls: unknown[]) => encipher({ apiUrls });
const storedPool = () => parseJson(stored.get(KEY) ?? '') as DynamicOriginPool | null;
const lastReport = () => jest.mocked(logApp).mock.lastCall?.[2];

const fetch = jest.fn<ReturnType<HttpFetch>, Parameters<HttpFetch>>();
let origins: DynamicOrigins;

/** Lets the three mirrors answer with these texts, the last one for all that are left; null is no answer. */
function mirrorsServe(...texts: (string | null)[]): void {
  // Counts the calls, whichever mirror they go to. With two texts the three calls take indexes 0,
  // 1 and 1, so the second text serves twice.
  let at = 0;
  fetch.mockImplementation(async () => {
    const text = texts[Math.min(at++, texts.length - 1)];
    if (text == null) throw new Error('unreachable');
    return reply(200, ` ${text}\n`);
  });
}

beforeEach(() => {
  // These three stay real, so that work waiting on them goes on while the clock stands.
  jest.useFakeTimers({ now: Date.UTC(2026, 0, 2), doNotFake: ['nextTick', 'queueMicrotask', 'setImmediate'] });
  jest.spyOn(console, 'log').mockImplementation();
  jest.mocked(logApp).mockClear();
  fetch.mockReset();
  setHttpFetch(fetch);
  stored.clear();
  origins = new DynamicOrigins();
});
afterEach(() => jest.useRealTimers());

// A parsed URL hides some of these: it drops port 443 as the default, reads 84, tab, 43 as 8443
// and has an empty search for a bare question mark. They are refused all the same.
test.each([
  ['https://API.test', 'https://api.test'],
  ['https://api.test/', 'https://api.test'],
  ['https://api.test:443', null],
  ['https://api.test:8443/', null],
  ['https://api.test:84\t43', null],
  ['https://api.test/path', null],
  ['https://api.test/?', null],
  ['https://api.test#a', null],
  ['https://me@api.test', null],
  ['http://api.test', null],
  ['api.test', null],
  [5, null],
])('the origin of %j is %j', (value, origin) => expect(normalizeOrigin(value)).toBe(origin));

const a = 'https://a.test';
const b = 'https://b.test';
const c = 'https://c.test';

// Duplicates count once, so b agrees with b, b. Order matters: a, b and b, a are different lists.
// A bad entry spoils its whole list; were it merely dropped, two mirrors would agree on a.
test.each([
  ['what two mirrors say', [publish(a), publish(b), publish(b, b)], [b], 2],
  ['the first mirror when all differ', [publish(a, b), publish(b, a), publish(c)], [a, b], 1],
  ['the only mirror that answers', [null, publish(c), null], [c], 1],
  ['no list with a bad entry', [publish(a, 'https://b.test:443'), publish(a, 5), publish(c)], [c], 1],
])('takes %s', async (_, texts, expected, agreeCount) => {
  mirrorsServe(...texts);
  await origins.refresh('startup');
  expect(storedPool()?.origins).toEqual(expected);
  expect(lastReport()).toMatchObject({ agreeCount, sourceTotal: 3 });
});

test('a mirror that serves more than such a list can hold is not read', async () => {
  // The first mirror gets 5,000 addresses, about 89,000 characters; the other two share the short
  // list, hence sourceOk 2.
  const long = publish(...Array.from({ length: 5_000 }, (_, at) => `https://o${at}.test`));
  mirrorsServe(long, publish(a));
  await origins.refresh('startup');
  expect(storedPool()?.origins).toEqual([a]);
  expect(lastReport()).toMatchObject({ sourceOk: 2, sourceDetail: [expect.stringContaining(':too_large:'), expect.anything(), expect.anything()] });
});

test('keeps ten origins at most, and the pool in use when no mirror helps', async () => {
  mirrorsServe(publish(...Array.from({ length: 12 }, (_, at) => `https://o${at}.test`)));
  await origins.refresh('startup');
  // Kept as raw text, so the comparison at the end also shows that failed refreshes leave
  // checkedAt alone.
  const before = stored.get(KEY);
  expect(storedPool()?.origins).toHaveLength(10);
  const cipher = createCipheriv('aes-128-cbc', 'a different key.', ORIGIN_PAYLOAD_IV);
  const strange = cipher.update('{"apiUrls":["https://a.test"]}', 'utf8', 'base64') + cipher.final('base64');
  for (const [text, failReason] of [
    [null, 'all_sources_unreachable'],
    ['QUJD', 'no_decodable_payload'],
    [strange, 'no_decodable_payload'],
  ] as const) {
    mirrorsServe(text);
    // The pool was checked at this very moment, so a refresh without force would not start.
    await origins.refresh('foreground', { force: true });
    expect(lastReport()).toMatchObject({ failReason, agreeCount: 0 });
  }
  expect(stored.get(KEY)).toBe(before);
});

test('refreshes when the pool is a quarter of an hour old, or younger than the clock can tell', async () => {
  mirrorsServe(publish(a));
  await origins.refresh('startup');
  const { changedAt } = storedPool()!;
  // One millisecond short of 900,000 nothing starts; the next step reaches it exactly. The list is
  // the same, so checkedAt moves and changedAt stays.
  jest.setSystemTime(Date.now() + 15 * MINUTE - 1);
  expect(origins.refresh('foreground')).toBeUndefined();
  jest.setSystemTime(Date.now() + 1);
  await origins.refresh('foreground');
  expect(storedPool()).toMatchObject({ checkedAt: Date.now(), changedAt });
  // Puts checkedAt an hour in the future. A negative age counts as due, or the pool would pass for
  // fresh until the clock caught up.
  jest.setSystemTime(Date.now() - 60 * MINUTE);
  await origins.refresh('foreground');
  expect(storedPool()).toMatchObject({ checkedAt: Date.now(), changedAt });
});

test('answers failing hosts once a minute', async () => {
  mirrorsServe(publish(a));
  await origins.refresh('hosts_failed', { force: true });
  // Even force does not lift the pause of 60 seconds after a refresh for failing hosts: 59,999 ms
  // is too soon, 60,000 is enough.
  jest.setSystemTime(Date.now() + MINUTE - 1);
  expect(origins.refresh('hosts_failed', { force: true })).toBeUndefined();
  jest.setSystemTime(Date.now() + 1);
  expect(origins.refresh('hosts_failed', { force: true })).toBeDefined();
});

test('shares a running refresh and takes over from one that hangs', async () => {
  const told = jest.fn();
  origins.setPlaintextHandler(told);
  const late: ((answer: ReturnType<typeof reply>) => void)[] = [];
  fetch.mockImplementation(() => new Promise((resolve) => late.push(resolve)));
  const hanging = origins.refresh('hosts_failed', { force: true });
  expect(origins.refresh('foreground')).toBe(hanging);
  // Two time-outs of 8000 ms make 16,000, after which a running refresh is given up. Setting the
  // time fires no timers, so the old requests stay open.
  jest.setSystemTime(Date.now() + 16_000);
  mirrorsServe(publish(b));
  await origins.refresh('hosts_failed', { force: true });
  // The old refresh now gets its answers, but must neither overwrite b nor call the handler again.
  late.forEach((answer) => answer(reply(200, publish(a))));
  await hanging;
  expect(lastReport()).toMatchObject({ failReason: 'superseded' });
  expect(storedPool()?.origins).toEqual([b]);
  expect(told).toHaveBeenCalledTimes(1);
});

test('starts with the valid origins of the stored pool', async () => {
  stored.set(KEY, JSON.stringify({ origins: [a, 'http://b.test'], checkedAt: Date.now() - 5 }));
  await origins.hydrate();
  expect(lastReport()).toEqual({ originCount: 1, ageMs: 5, sha8: '' });
  stored.set(KEY, '{broken');
  await new DynamicOrigins().hydrate();
  expect(logApp).toHaveBeenCalledTimes(1);
});

test('brings requests to a published origin when the built-in ones are blocked', async () => {
  jest.useRealTimers();
  const service = await joinLocalService();
  // Must be called before the step that starts the refresh, or its report is missed. The
  // setTimeout lets the code that logged finish before the test goes on.
  const nextRefresh = () =>
    new Promise((resolve) => {
      jest.mocked(logApp).mockImplementation((_, message, report) => {
        if (message === 'dynamic_api_origins_refreshed') setTimeout(() => resolve(report));
      });
    });
  try {
    service.state.published.changedByte = true;
    await origins.arm();
    await origins.refresh('startup');
    expect(storedPool()).toBeNull();

    service.state.published.changedByte = false;
    changeAppState('active');
    expect(await nextRefresh()).toMatchObject({ trigger: 'foreground' });
    expect(storedPool()?.origins).toEqual(PUBLISHED_API_ORIGINS);
    // With these hosts refusing, the 200 below has to come from a published origin.
    for (const host of ['api-1', 'api-2']) service.faults.set(`https://${host}.veltrane.test`, { transport: 'refused' });
    const refreshed = nextRefresh();
    // As sign-in and the member's other calls are sent.
    expect((await backendFetch('/api/client/my-ip', { sendOnce: true })).status).toBe(200);
    expect(await refreshed).toMatchObject({ trigger: 'hosts_failed' });
  } finally {
    await service.close();
  }
});
