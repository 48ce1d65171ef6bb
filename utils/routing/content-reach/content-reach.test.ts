/*
 * Takes the site lists through their whole life against a fake backend, key-value store and native
 * module: built-in defaults, merging, fetching, storing, reading back, and the snapshot behind the
 * log header. The lists and the applied flag are module state that outlives a test, so the setup
 * resets both before each case. Fetch outcomes are checked through the lists in force and the
 * fields of the mocked marker.
 */
import { serveHosts, type HostScript } from '@/tests/fixtures/hosts';
import { stored } from '@/tests/platform/key-value';
import { native } from '@/tests/platform/native-modules';
import { tokenManager } from '@/utils/credentials/token-manager';
import { fireMarker } from '@/utils/fire-marker';
import {
  buildConnModeHeaderLine,
  commitLivestreamSessionSnapshot,
  fetchAndApplyContentReachConfig,
  getFiveSiteProbeSites,
  getLivestreamReachSites,
  getLivestreamRoutingSnapshot,
  hydrateLivestreamReachSites,
  mergeFiveSites,
  resetContentReachConfigApplied,
  setLivestreamReachSitesOverride,
  takeLivestreamSnapshotForProfile,
  withFiveSiteProbeSites,
} from '.';
import { lists } from './lists';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));

/**
 * Must equal the storage key in remote.ts, which is not exported. With another key the stored list
 * below would never be read and its test would prove nothing.
 */
const KEY = 'veltrane.livestreamReachSites.v1';
const site = (host: string, label = host) => ({ label, host, expectedBlocked: false });
const many = (count: number) => Array.from({ length: count }, (_, at) => ({ host: `site-${at}.test` }));
const hostsInForce = () => getLivestreamReachSites().map(({ host }) => host);
const marked = () =>
  jest.mocked(fireMarker).mock.calls.flatMap(([tag, fields]) => (tag === 'vpn93-livestream-config' ? [fields] : []));

beforeEach(() => {
  jest.mocked(fireMarker).mockClear();
  stored.clear();
  native.box = { rc: { u: 'https://api' } };
  // Without this, one successful fetch would make the fetches of later cases return before any
  // request.
  resetContentReachConfigApplied();
  commitLivestreamSessionSnapshot(null);
  setLivestreamReachSitesOverride(null);
  // The override reset above covers only the live list, its source and its version.
  Object.assign(lists, { fiveExtras: null, fiveSource: 'builtin' });
});

const serveConfig = (data: object, script: HostScript = {}) => serveHosts({ api: { body: { code: 0, msg: '', data }, ...script } });

it('starts with the lists of the build', () => {
  const { count, fiveCount, source, fiveSource, version } = getLivestreamRoutingSnapshot();
  expect([count, fiveCount, source, fiveSource, version]).toEqual([18, 7, 'builtin', 'builtin', null]);
});

it('adds new sites to the five-site list, up to sixteen', () => {
  const known = mergeFiveSites(null);
  const merged = mergeFiveSites([site('WWW.GitHub.com.'), site('no host'), site('new.test'), site('other.test', 'other')]);
  expect(merged.suffixes.slice(known.suffixes.length)).toEqual(['new.test', 'other.test']);
  // new.test has its host as label, so it gets a numbered one: after seven built-in sites that is
  // five-8.
  expect(merged.probe.slice(known.probe.length).map(({ label }) => label)).toEqual(['five-8', 'other']);
  expect(merged.dropped).toBe(1);
  expect(mergeFiveSites(many(20).map(({ host }) => site(host)))).toMatchObject({ dropped: 4, extraHosts: { length: 16 } });
});

it('probes the five sites first and none twice', () => {
  const live = [site('WWW.a.test.'), site('b.test')];
  const five = [site('a.test')];
  expect(withFiveSiteProbeSites(live, five, false)).toBe(live);
  expect(withFiveSiteProbeSites(live, five, true)).toEqual([five[0], live[1]]);
});

it('applies the copy of the backend once and keeps it for the next start', async () => {
  await tokenManager.setMemberToken('token');
  const seen = serveConfig({ version: 4, livestreamReachSites: [{ host: ' live.test ' }, { label: 'x' }], fiveSites: many(1) });
  await fetchAndApplyContentReachConfig();
  await fetchAndApplyContentReachConfig();
  expect(seen.map(({ init }) => init.headers['Authorization'])).toEqual(['Bearer token']);
  expect(hostsInForce()).toEqual(['live.test']);
  // The entry without a host goes in the cleaning, before dropped is counted, hence 0.
  expect(marked()).toEqual([{ outcome: 'applied', count: 1, dropped: 0, version: 4, five_count: 1, five_dropped: 0 }]);

  // Emptying the lists in memory while the store keeps its copy plays a restart. Hydration fills
  // only lists that are null.
  setLivestreamReachSitesOverride(null);
  Object.assign(lists, { fiveExtras: null, fiveSource: 'builtin' });
  await hydrateLivestreamReachSites();
  expect(getLivestreamRoutingSnapshot()).toMatchObject({
    hosts: ['site-0.test', 'live.test'],
    version: 4,
    source: 'persisted',
    fiveSource: 'persisted',
  });
});

it('does not let stored lists replace those of the backend', async () => {
  stored.set(KEY, JSON.stringify({ version: 1, sites: [{ host: 'old.test' }], five: null }));
  serveConfig({ livestreamReachSites: [{ host: 'new.test' }] });
  // Either may finish first: a backend copy overwrites a stored one, and hydration skips a list
  // already in force.
  await Promise.all([hydrateLivestreamReachSites(), fetchAndApplyContentReachConfig()]);
  await hydrateLivestreamReachSites();
  expect(hostsInForce()).toEqual(['new.test']);
});

// None of these replies sets the applied flag, so the second call must send a request again. An
// empty five-site array is reported as 0, since -1 means there was no array.
it.each<[string, object, HostScript, object]>([
  ['an error', {}, { status: 502 }, { outcome: 'http_error', status: 502 }],
  ['no usable list', { fiveSites: [], livestreamReachSites: {} }, {}, { outcome: 'empty', five_count: 0, five_dropped: 0 }],
  ['no JSON', {}, { body: '<html>' }, { outcome: 'exception', error: 'SyntaxError' }],
])('asks again after %s', async (_, data, script, fields) => {
  const seen = serveConfig(data, script);
  await fetchAndApplyContentReachConfig();
  await fetchAndApplyContentReachConfig();
  expect(seen).toHaveLength(2);
  expect(marked()).toEqual([fields, fields]);
  expect(lists.source).toBe('builtin');
});

it('neither stores nor reports a list where the member has no choice of mode', async () => {
  // This brand has no choice of mode, so the live list is applied but the five-site list is passed
  // over.
  native.box = { rc: { u: 'https://api', b: 'other' } };
  serveConfig({ livestreamReachSites: [{ host: 'live.test' }], fiveSites: many(1) });
  await fetchAndApplyContentReachConfig();
  expect([hostsInForce(), lists.fiveExtras, stored.size, marked()]).toEqual([['live.test'], null, 0, []]);
  expect(buildConnModeHeaderLine()).toBeNull();
});

it('shows the lists that the smart connection in force was built with', () => {
  // Taken before the override, so the header goes on showing 18 sites for the smart session
  // although one is in force.
  takeLivestreamSnapshotForProfile();
  commitLivestreamSessionSnapshot('smart');
  setLivestreamReachSitesOverride([site('live.test')]);
  expect(buildConnModeHeaderLine()).toMatch(
    /^\[ConnMode\] preferred=global effective=none bundle=bd033df0639cb01d lsdv=none lsdsrc=builtin lsdn=18 lsdh=\w{8} fssrc=builtin fsn=7 fsh=\w{8} corr=none$/,
  );
  expect(getFiveSiteProbeSites()).toHaveLength(7);
  // For a global session the lists in force count again, hence 1.
  commitLivestreamSessionSnapshot('global');
  expect(buildConnModeHeaderLine()).toContain('lsdn=1 ');
});
