/*
 * Checks how suffixes are normalised, what a profile request gains from a mode, and how the mode
 * store weighs a stored choice against one in memory. Store tests build their own store, so no
 * hydration or attempt id carries over between them. The key-value contents, its failures and the
 * marker mock are shared, and are emptied before each test.
 */
import { failing, stored } from '@/tests/platform/key-value';
import { fireMarker } from '@/utils/fire-marker';
import { compactConnectionModeFields, fnv1a32, normalizeLiveSuffixes, probeModeFields } from '.';
import { createRoutingModeStore, PREFERRED_ROUTING_MODE_KEY } from './store';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));

beforeEach(() => {
  stored.clear();
  failing.clear();
  jest.mocked(fireMarker).mockClear();
});

test('suffixes come in one written form, without repeats, addresses or nonsense, at most 64', () => {
  // The first two entries both become example.com, and a repeat is skipped without counting as
  // dropped. The other three count: a last label without a letter, an empty label, and a value
  // that is no string.
  expect(normalizeLiveSuffixes([' WWW.Example.COM. ', 'example.com', '1.2.3.4', 'a..b', 42])).toEqual({
    suffixes: ['example.com'],
    dropped: 3,
  });
  // The long label has 64 characters, one above the limit. The blank and null both become an empty
  // text, yet each counts, because only valid suffixes are remembered as seen.
  const refused = ['localhost', '-a.com', 'a-.com', 'a_b.com', 'a.com:443', '::1', `${'a'.repeat(64)}.com`, ' ', null];
  expect(normalizeLiveSuffixes(refused)).toEqual({ suffixes: [], dropped: refused.length });
  const many = Array.from({ length: 70 }, (_, at) => `host-${at}.example`);
  const { suffixes, dropped } = normalizeLiveSuffixes(many);
  expect([suffixes.length, dropped]).toEqual([64, 6]);
});

test('only the smart mode adds members to a profile request', () => {
  expect(compactConnectionModeFields({ mode: 'smart', liveSuffixes: ['a.example'] })).toEqual({
    cm: 'smart',
    lsd: ['a.example'],
  });
  // Without a dot the suffix is refused, and an empty list is left out of the request instead of
  // being sent as [].
  expect(compactConnectionModeFields({ mode: 'smart', liveSuffixes: ['nonsense'] })).toEqual({ cm: 'smart' });
  expect(compactConnectionModeFields(null)).toEqual({});
});

test('the fingerprint runs over UTF-16 units', () => {
  // The last sample is one UTF-16 unit but three bytes in UTF-8, so a hash over bytes would not
  // match.
  expect(['', 'abc', '線'].map(fnv1a32)).toEqual(['811c9dc5', '1a47e90b', '5f74d0cd']);
});

test.each([
  ['smart', 'smart'],
  ['SMART', 'global'],
  [null, 'global'],
])('a stored %j is the mode %s', async (value, mode) => {
  if (value !== null) stored.set(PREFERRED_ROUTING_MODE_KEY, value);
  const store = createRoutingModeStore();
  // The stored value is read asynchronously, so until hydration the default is the answer, even
  // with "smart" stored.
  expect(store.getPreferredRoutingModeSync()).toBe('global');
  expect(await store.hydratePreferredRoutingMode()).toBe(mode);
});

test('a choice made while the store is read wins, and holds when it cannot be stored', async () => {
  stored.set(PREFERRED_ROUTING_MODE_KEY, 'global');
  failing.add('set');
  const store = createRoutingModeStore();
  const hydration = store.hydratePreferredRoutingMode();
  // Runs while the read is still pending, so hydration finds a newer choice and leaves it alone.
  store.setPreferredRoutingMode('smart');
  expect(await hydration).toBe('smart');
  store.setPreferredRoutingMode('global');
  expect(await store.hydratePreferredRoutingMode()).toBe('global');
  failing.add('get');
  expect(await createRoutingModeStore().hydratePreferredRoutingMode()).toBe('global');
});

test('the mode in force keeps its attempt, and an end without a connection tells nothing', () => {
  const store = createRoutingModeStore();
  const before = store.getConnectionModeSnapshot();
  store.markEffectiveRoutingMode(null, 'disconnect');
  store.markEffectiveRoutingMode('smart', 'first_connect', 'A');
  // No attempt is passed, so "A" stays on this marker and the next.
  store.markEffectiveRoutingMode('global', 'reconnect');
  const after = store.getConnectionModeSnapshot();
  store.markEffectiveRoutingMode(null, 'disconnect');
  // With no mode in force any more, this call returns before the marker: three markers, not four.
  store.markEffectiveRoutingMode(null, 'disconnect');
  expect(jest.mocked(fireMarker).mock.calls.map(([, ctx]) => ctx)).toEqual([
    { mode: 'smart', source: 'first_connect', attempt: 'A' },
    { mode: 'global', source: 'reconnect', attempt: 'A' },
    { mode: 'none', source: 'disconnect', attempt: 'A' },
  ]);
  // The values come from the earlier snapshot, hence "none" although "global" was in force at the
  // end; the later one only decides mode_changed.
  expect(probeModeFields(before, after)).toEqual({
    mode_pref: 'global',
    mode_eff: 'none',
    mode_changed: 1,
    attempt: 'none',
  });
  expect(probeModeFields(after, after)).toMatchObject({ mode_eff: 'global', mode_changed: 0, attempt: 'A' });
});
